/** Addresses and switches of the message client. Addresses lie on the app's own server unless a build says otherwise. */
export class Config {
  static ENABLE_PTT = false
  static ENABLE_VOIP = false
  static APP_SERVER = '/people'
  static IM_SERVER_HOST = ''
  /** Empty: the server hands out credentials that expire when a device connects. */
  static ICE_SERVERS: { uri: string; userName: string; password: string }[] = []
  static AMR_TO_MP3_SERVER_ADDRESS = ''
  static FILE_HELPER_ID = 'qln_file_transfer'
  static DEFAULT_PORTRAIT_URL = '/static/oaicon/moren.png'
  static DEFAULT_VIDEO_POSTER = '/static/image/filetypes/video.png'
  static platform = -1

  static emojiBaseUrl = () => '/emoji/'
  static urlRedirect = (url: string) => url

  /** What the device says of itself; the app fills it in at start. */
  static device: () => { platform: string; deviceType: string } = () => ({ platform: '', deviceType: 'phone' })

  /** 1 and 8: Apple phone and pad; 2 and 9: the others. */
  static getQLNPlatform(): number {
    if (Config.platform > 0) return Config.platform
    const { platform, deviceType } = Config.device()
    const [phone, pad] = { ios: [1, 8], android: [2, 9] }[platform] ?? [0, 0]
    return (Config.platform = deviceType === 'phone' ? phone : pad)
  }
}
