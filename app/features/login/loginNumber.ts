import { withoutCountry } from '~/model/rules/mobileNumbers'

/** Numbers from the contacts have blanks and country codes. One of another country stays as it is: without its code it would be somebody else's here. */
export const loginNumber = (typed: string) => {
  const number = withoutCountry(
    typed
      .normalize('NFKC')
      .replace(/^[^\d+]+/, '')
      .replace(/(?!^\+)\D/g, ''),
  )
  return /^(\+|00)/.test(number) ? number : number.slice(0, 11)
}
