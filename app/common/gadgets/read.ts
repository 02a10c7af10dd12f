import { BarcodeDetector, prepareZXingModule } from 'barcode-detector/ponyfill'
import reader from 'zxing-wasm/reader/zxing_reader.wasm?url'

// Else the package fetches it from a foreign host.
prepareZXingModule({ overrides: { locateFile: () => reader } })
const detector = new BarcodeDetector({ formats: ['qr_code'] })

/** The text of the QR code in a picture. */
export const readCode = async (picture: ImageBitmapSource) => (await detector.detect(picture))[0]?.rawValue
