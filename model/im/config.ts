import { QRCodePrefix } from './qrCodePrefix'
import { fileTransferId } from './wire'

/** Drawn here, so that they show without the network too. */
const picture = (size: number, ground: string, tint: string, shape: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}"><path fill="${ground}" d="M0 0h${size}v${size}H0z"/><path fill="${tint}" d="${shape}"/></svg>`,
  )}`

/** Addresses and switches of the message client. Addresses lie on the app's own server unless a build says otherwise. Some are read only by pages that are built apart. */
export class Config {
  static ENABLE_AUTO_LOGIN = true
  static ENABLE_MULTI_VOIP_CALL = true
  static ENABLE_SINGLE_VOIP_CALL = true
  static DEFAULT_PORTRAIT_URL = picture(
    100,
    '#eceae6',
    '#b8b1a6',
    'M50 20a18 18 0 1 1 0 36 18 18 0 0 1 0-36zM16 100c0-22 15-34 34-34s34 12 34 34z',
  )
  static DEFAULT_ORGANIZATION_PORTRAIT_URL = picture(
    80,
    '#f5ecdf',
    '#c49d62',
    'M16 64V24l26-9v49h-5V54h-8v10zM46 32h18v32H46z',
  )
  static DEFAULT_DEPARTMENT_PORTRAIT_URL = picture(
    80,
    '#f5ecdf',
    '#c49d62',
    'M31 16h18v14h-7v8h18v10h7v14H49V48h7v-6H24v6h7v14H13V48h7V38h18v-8h-7z',
  )
  static DEFAULT_VIDEO_POSTER = picture(256, '#3b3a38', '#d9d4cb', 'M100 84l76 44-76 44z')
  static APP_SERVER = '/people'
  static ORGANIZATION_SERVER = ''
  static WORKSPACE_URL = ''
  /** Empty: the host that served the app. */
  static IM_SERVER_HOST = ''
  static QR_CODE_PREFIX_PC_SESSION = QRCodePrefix.QR_CODE_PREFIX_PC_SESSION
  /** Empty: the server hands out credentials that expire when a device connects. */
  static ICE_SERVERS: { uri: string; userName: string; password: string }[] = []
  static LANGUAGE = 'zh_CN'
  static ENABLE_PTT = false
  static ENABLE_VOIP = true
  static SDK_PLATFORM_WINDOWS = 3
  static SDK_PLATFORM_OSX = 4
  static SDK_PLATFORM_WEB = 5
  static SDK_PLATFORM_WX = 6
  static AMR_TO_MP3_SERVER_ADDRESS = ''
  static FILE_HELPER_ID = fileTransferId
  /** In seconds, for pages from outside; the office goes by `messageTimeLimits`. */
  static RECALL_REEDIT_TIME_LIMIT = 60
  static platform = -1

  static config = (values: object) => void Object.assign(Config, values)
  static emojiBaseUrl = () => '/emoji/'
  static urlRedirect = (url: string) => url

  /** What the device says of itself; the app fills it in at start. */
  static device: () => { platform: string; deviceType: string } = () => ({ platform: '', deviceType: 'phone' })

  /** The user of this device; the client fills it in. */
  static getUserId = () => ''

  /** 1 and 2 are phones. */
  static getQLNPlatform(): number {
    if (Config.platform > 0) return Config.platform
    const { platform, deviceType } = Config.device()
    const [phone, pad] = { ios: [1, 8], android: [2, 9], windows: [3, 3], mac: [4, 4], linux: [7, 7] }[platform] ?? [
      0, 0,
    ]
    return (Config.platform = deviceType === 'phone' ? phone : pad)
  }
}
