/*
 * Has a workbook read in a worker and answers its sheets. The worker's first message says only
 * that it is ready; then the handlers are replaced, the bytes are sent, and the next message is
 * the result.
 */
import { fetchCode } from '~/app/frame/appVersion'
import type { Sheet } from './spreadsheet'

/** A sheet may be made to be read for ever. */
const longest = 20_000

const openReader = () =>
  new Promise<Worker>((resolve, reject) => {
    const reader = new Worker(new URL('./spreadsheetWorker.ts', import.meta.url), { type: 'module' })
    reader.onmessage = () => resolve(reader)
    reader.onerror = reject
  })

/** Beside the page, which goes on meanwhile. */
export const readSheets = async (file: Blob, whenClosed: (stop: () => void) => void) => {
  const reader = await fetchCode(openReader)
  whenClosed(() => reader.terminate())
  const bytes = await file.arrayBuffer()
  return new Promise<Sheet[]>((resolve, reject) => {
    reader.onmessage = ({ data }) => resolve(data)
    reader.onerror = reject
    setTimeout(() => reject(new Error('It takes too long')), longest)
    // The buffer is moved, not copied, and can't be used here afterwards.
    reader.postMessage(bytes, [bytes])
  }).finally(() => reader.terminate())
}
