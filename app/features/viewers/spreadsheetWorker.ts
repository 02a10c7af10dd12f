/*
 * Answers workbook bytes with their sheets; `ready` is posted only once the handler stands.
 */
import { readBook } from './spreadsheet'

onmessage = ({ data }: MessageEvent<ArrayBuffer>) => postMessage(readBook(new Uint8Array(data)))
postMessage('ready')
