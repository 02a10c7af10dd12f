import { download } from './request'
import { type How, untilAnswered } from './upload/sendAttachment'

/** What a tunnel cuts goes on with the piece that it broke. */
const piece = 4 * 1024 * 1024
const silence = 20_000

/** Comes piece by piece, however often its line breaks. */
export const downloadLarge = async ({ url, size = Infinity }: { url: string; size?: number }, how: How) => {
  const pieces: Blob[] = []
  for (let from = 0; ;) {
    const reply = await untilAnswered(how, async () => {
      const found = await download(url, {
        range: `bytes=${from}-${from + piece - 1}`,
        signal: how.signal,
        silence,
        onProgress: (_, loaded) => how.onProgress(Math.min(99, Math.floor(((from + loaded) / size) * 100))),
      })
      return { ...found, code: found.status }
    })
    const isPiece = reply.status === 206
    if (isPiece) pieces.push(reply.data)
    from += reply.data.size
    if (isPiece && reply.data.size === piece) continue
    // It ended with the last piece.
    const isOver = isPiece || (pieces.length > 0 && reply.status === 416)
    return isOver ? { ...reply, status: 200, data: new Blob(pieces, { type: pieces[0].type }) } : reply
  }
}
