/** As accounts have it: 11 digits, without the country's code. */
export const isMobile = (number: string) => /^1\d{10}$/.test(number)

/** Contacts name the country, too. */
export const withoutCountry = (number: string) => {
  const rest = number.replace(/^(\+|00)86/, '')
  const unmarked = rest.replace(/^86/, '')
  return isMobile(unmarked) ? unmarked : rest
}

/** In ms. Whoever has asked for a code may press again after the first; the office sends no second one before the other. */
export const codeWaits = { onPage: 180_000, atOffice: 50_000 }
/** So long somebody may log in with one. */
export const codeLasts = 300_000
