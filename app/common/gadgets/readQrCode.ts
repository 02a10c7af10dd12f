import { BarcodeDetector, prepareZXingModule } from 'barcode-detector/ponyfill'
import reader from 'zxing-wasm/reader/zxing_reader.wasm?url'

// Without an address the package fetches it from a foreign host.
const prepare = async () => {
  await prepareZXingModule({ overrides: { locateFile: () => reader }, fireImmediately: true })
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
