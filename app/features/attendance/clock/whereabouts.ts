import { attendanceApi } from '~/model/api'
import { type Point, wgs84tobd09 } from '~/model/rules/coordinates'
import { whereAmI, whyNowhere } from '~/app/frame/device'
import { showLoading, toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/faults'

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

/** Position and address; undefined, with a word to the user, when either can't be had. `tell` hears what they can do about it. */
export const whereabouts = async (tell?: (why: string) => void): Promise<Whereabouts | undefined> => {
  const hide = showLoading('')
  const found = await whereAmI()
  const reply =
    found &&
    (await attendanceApi
      .getlocationToAddress({ lat: found.latitude, lng: found.longitude, from: 1 })
      .catch(reportFault))
  hide()
  if (found && reply?.code === 0) {
    const [lon, lat] = wgs84tobd09(found.longitude, found.latitude)
    return { lat, lon, address: reply.data?.showapi_res_body?.formatted_address || '-' }
  }
  // The request wrapper has told of a lost network.
  if (!found || reply) toast('位置信息获取失败')
  tell?.(found ? '网络不稳定，点击重试' : await whyNowhere())
}
