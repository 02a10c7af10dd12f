import { BarcodeDetector, prepareZXingModule } from 'barcode-detector/ponyfill'
import { fetchCode } from '~/app/frame/appVersion'
import { TransferError } from '~/app/frame/http'
import reader from 'zxing-wasm/reader/zxing_reader.wasm?url'

const load = async () => {
  const reply = await fetch(reader)
  if (!reply.ok) throw new TransferError('network')
  return reply.arrayBuffer()
}
// The package would fetch it from a foreign host, and take a lost network for a fault of its own.
const prepare = async () => {
  const wasmBinary = await fetchCode(load)
  await prepareZXingModule({ overrides: { wasmBinary }, fireImmediately: true })
  return new BarcodeDetector({ formats: ['qr_code'] })
}
let ready: ReturnType<typeof prepare> | undefined
/** May come before it is needed: where labels hang there may be no network. One that didn't arrive is fetched anew. */
export const fetchQrReader = () =>
  (ready ??= prepare().catch(error => {
    ready = undefined
    throw error
  }))

/** The text of the QR code in a picture. */
export const readQrCode = async (picture: ImageBitmapSource) =>
  (await (await fetchQrReader()).detect(picture))[0]?.rawValue
