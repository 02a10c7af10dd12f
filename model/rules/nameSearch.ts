/** As everybody types it: phones have several dots and apostrophes for one, and add blanks. */
export const plainName = (name: string) =>
  // Nearly all of thousands are plain already.
  (/^[\w\u4e00-\u9fff]*$/.test(name)
    ? name
    : name
        .replace(/[‘’ʼ`´′]/g, "'")
        .normalize('NFKC')
        .replace(/[\s\p{Cf}]/gu, '')
        .replace(/[•・‧∙⋅.]/g, '·')
  ).toLowerCase()

let last = { sought: '', plain: '' }
/** Whether somebody who seeks this finds it, in capitals or not: phones begin each search with one. */
export const isFound = (text = '', sought = '') => {
  // Lists ask for each of their rows.
  if (sought !== last.sought) last = { sought, plain: plainName(sought) }
  return plainName(text).includes(last.plain)
}
