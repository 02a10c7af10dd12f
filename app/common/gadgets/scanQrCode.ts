import { loadSheet } from '~/app/frame/openSheet'

/** The text of a QR code that the user holds before the camera or has as a picture; undefined when they give it up. */
export const scanQrCode = () => loadSheet<string>(() => import('./Scanner.vue'), {}, { isFleeting: true })
