import { attendanceApi } from '~/model/api'
import { type Point, wgs84tobd09 } from '~/model/rules/coordinates'
import { whereAmI, whyNowhere } from '~/app/frame/device'
import { showLoading } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'

/** Where this phone is, as the clock places have it. */
export const locate = async (): Promise<Point | undefined> => {
  const found = await whereAmI()
  return found && wgs84tobd09(found.longitude, found.latitude)
}

/** The same, and what the office calls it; `why` tells what somebody can do about a phone that doesn't know. */
export const addressHere = async (title = '') => {
  const hide = showLoading(title)
  try {
    const found = await whereAmI()
    if (!found) return { why: await whyNowhere() }
    const { latitude: lat, longitude: lng } = found
    const reply = await attendanceApi.getlocationToAddress({ lat, lng, from: 1 }).catch(reportFault)
    return { found, reply, address: reply?.code ? undefined : reply?.data?.showapi_res_body?.formatted_address }
  } finally {
    hide()
  }
}
