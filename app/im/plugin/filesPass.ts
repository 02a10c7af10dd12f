import { networkReturns } from '~/app/frame/pictures'

/**
 * The browser itself fetches pictures and films of chats: a cookie tells the office for whom. It is taken with each
 * connection: what ends the line of a locked iPhone may end the cookie, too.
 */
export const createFilesPass = (origin: () => string) => {
  let wasRefused = false
  return async (token: string) => {
    const reply = await fetch(`${origin()}/files/pass`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
    })
    if (!reply.ok) return
    const isGood = !(await reply.json()).code
    // After weeks away the old one had ended, and pictures stayed closed.
    if (isGood && wasRefused) networkReturns.value++
    wasRefused = !isGood
  }
}
