import { wgs84tobd09 } from '~/model/rules/coordinates'
import { addressHere } from '~/app/common/addressHere'
import { toast } from '~/app/frame/dialogs'

export interface Whereabouts {
  /** As a punch says it. */
  spot: { lat: number; lon: number; address: string }
  accuracy: number
  /** What somebody can do about a vague position. */
  rough?: string
}

/** Position and address; undefined, with a word to the user, when either can't be had. `tell` hears what they can do about it. */
export const whereabouts = async (tell?: (why: string) => void): Promise<Whereabouts | undefined> => {
  const { found, rough, reply, address, why } = await addressHere()
  if (found && reply?.code === 0) {
    const [lon, lat] = wgs84tobd09(found.longitude, found.latitude)
    return { spot: { lat, lon, address: address || '-' }, accuracy: found.accuracy, rough }
  }
  // The request wrapper has told of a lost network.
  if (!found || reply) toast('位置信息获取失败')
  tell?.(why ?? '网络不稳定，点击重试')
}
