import { attendanceApi } from '~/model/api'
import { type Point, wgs84tobd09 } from '~/model/rules/coordinates'
import { isPlaceForbidden, needsHttps, whereAmI } from '~/app/frame/device'
import { showLoading, toast } from '~/app/frame/messages'

export interface Whereabouts {
  lat: number
  lon: number
  address: string
}

/** As the clock places have it. */
export const locate = async (): Promise<Point | undefined> => {
  const found = await whereAmI()
  return found && wgs84tobd09(found.longitude, found.latitude)
}

/** What somebody can do about a phone that doesn't tell where it is. */
export const whyNowhere = async () => needsHttps('定位') ?? ((await isPlaceForbidden()) ? '请在手机和浏览器设置中允许使用位置信息' : '请打开手机定位，到开阔处重试')

/** Position and address; undefined, with a word to the user, when either can't be had. */
export const whereabouts = async (): Promise<Whereabouts | undefined> => {
  const hide = showLoading('')
  try {
    const found = await whereAmI()
    if (found) {
      const { latitude: lat, longitude: lng } = found
      const { code, data } = await attendanceApi.getlocationToAddress({ lat, lng, from: 1 })
      const [lon, latitude] = wgs84tobd09(lng, lat)
      if (!code) return { lat: latitude, lon, address: data?.showapi_res_body?.formatted_address || '-' }
    }
  } catch {
    // Said below.
  } finally {
    hide()
  }
  toast('位置信息获取失败')
}
