/** Numbers from the contacts have blanks and country codes. One of another country stays as it is: without its code it would be somebody else's here. */
export const loginNumber = (typed: string) => {
  const number = typed
    .normalize('NFKC')
    .replace(/^[^\d+]+/, '')
    .replace(/(?!^\+)\D/g, '')
    .replace(/^(\+|00)86/, '')
    .replace(/^86(?=1\d{10}$)/, '')
  return /^(\+|00)/.test(number) ? number : number.slice(0, 11)
}
