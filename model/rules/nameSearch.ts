/** Of one word, such as a number that was copied: without the blanks and invisible marks that came along. */
export const oneWord = (text: string) => text.normalize('NFKC').replace(/[\s\p{Cf}]/gu, '')

/** Invisible marks and signs alone name nobody. */
export const isName = (text: string) => /\p{L}/u.test(text)

/** As everybody types it: phones have several dots and apostrophes for one, and add blanks. */
export const plainName = (name: string) =>
  // Nearly all of thousands are plain already.
  (/^[\w\u4e00-\u9fff]*$/.test(name)
    ? name
    : oneWord(name.replace(/[‘’ʼ`´′]/g, "'")).replace(/[•・‧∙⋅.]/g, '·')
  ).toLowerCase()

/** Each may stand in another of the texts that are searched, such as a name and a number; nobody means more of them. */
export const wordsIn = (sought: string) => sought.trim().split(/\s+/, 9)

let last = { sought: '', plain: '' }
/** Whether somebody who seeks this finds it, in capitals or not: phones begin each search with one. */
export const isFound = (text = '', sought = '') => {
  // Lists ask for each of their rows.
  if (sought !== last.sought) last = { sought, plain: plainName(sought) }
  return plainName(text).includes(last.plain)
}
/** By what its row shows, such as a name and a department. */
export const isFoundBy = (texts: (string | undefined)[], sought = '') =>
  wordsIn(sought).every(word => texts.some(text => isFound(text, word)))
