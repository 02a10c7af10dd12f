import { needsHttps } from './needsHttps'

interface Found {
  latitude: number
  longitude: number
  /** Metres by which it may be wrong. */
  accuracy: number
}
type Answer = { coords: Found } | { code: number }
const [refused, unknown] = [1, 2]

const position = (options: PositionOptions) =>
  new Promise<Answer>(resolve =>
    navigator.geolocation
      ? navigator.geolocation.getCurrentPosition(resolve, resolve, options)
      : resolve({ code: unknown }),
  )

/** Whoever looks again after a rough one wants another. */
let maximumAge = 5000

/** Kilometres wide where the phone keeps the exact place to itself. */
const whyRough = ({ accuracy }: Found) => {
  if (accuracy <= 100) return
  const width = accuracy < 1000 ? `${Math.round(accuracy)}米` : `${Number((accuracy / 1000).toFixed(1))}公里`
  return `定位不精确（约${width}），请在手机设置中打开“精确位置”`
}

/** The phone's position (WGS-84); `rough` and `why` tell what somebody can do about a vague one, or about none. */
export const whereAmI = async () => {
  let answer = await position({ enableHighAccuracy: true, timeout: 8000, maximumAge })
  // Indoors often only a rough one is to be had.
  if ('code' in answer && answer.code !== refused) answer = await position({ timeout: 4000, maximumAge: 60_000 })
  if ('coords' in answer) {
    const { latitude, longitude, accuracy } = answer.coords
    const found = { latitude, longitude, accuracy }
    const rough = whyRough(found)
    maximumAge = rough ? 0 : 5000
    return { found, rough }
  }
  // Safari's permissions say "prompt" after a refusal, too.
  const isRefused = answer.code === refused
  return {
    why: needsHttps('定位') ?? (isRefused ? '请在手机和浏览器设置中允许使用位置信息' : '请打开手机定位，到开阔处重试'),
  }
}
