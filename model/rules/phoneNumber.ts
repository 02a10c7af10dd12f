const country = /^\W*(\+|00)86/
/** An area code that stands alone has a 0; mobiles and service numbers have none. */
const area = /^(10|[2-9](?!00))/

/** A pasted number without country code, spaces and signs, as it is dialled. */
export const phoneNumber = (text: string) => {
  const digits = text.replace(country, '').replace(/\W/g, '')
  return country.test(text) ? digits.replace(area, '0$1') : digits
}

/** What a search looks for where somebody types or pastes a number as a phone shows it: +86 135 8800 1122. */
export const soughtNumber = (text: string) => (/^[+\d][\d\s-]{6,}$/.test(text) ? phoneNumber(text) : text)
