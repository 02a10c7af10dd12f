/** A ticket says whether its code has letters: the page goes on with it after a restart, too. */
const marked = 'letters-'
export const loginTicket = (id: string, hasLetters: boolean) => `${hasLetters ? marked : ''}${id}`
export const hasLetters = (ticket = '') => ticket.startsWith(marked)

/** What people take for digits is one. */
const lookalikes: Record<string, string> = { O: '0', I: '1', L: '1', Z: '2', S: '5', B: '8' }
/** Thirty that nobody mixes up. */
export const codeLetters = [...'0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ'].filter(letter => !lookalikes[letter])
export const readCode = (typed: string) =>
  typed
    .normalize('NFKC')
    .toUpperCase()
    .replace(/[A-Z]/g, letter => lookalikes[letter] ?? letter)
