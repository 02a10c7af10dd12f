import { attendanceApi } from '~/model/api'
import { wgs84tobd09 } from '~/model/rules/coordinates'
import { whereAmI } from '~/app/frame/position'
import { showLoading } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'

/** Where this phone is, as the clock places have it; else `why` nobody knows. */
export const locate = async () => {
  const { found, rough, why } = await whereAmI()
  return found ? { at: wgs84tobd09(found.longitude, found.latitude), rough } : { why }
}

/** The same, and what the office calls it. */
export const addressHere = async (title = '') => {
  const hide = showLoading(title)
  try {
    const { found, rough, why } = await whereAmI()
    if (!found) return { why }
    const { latitude: lat, longitude: lng } = found
    const reply = await attendanceApi.getlocationToAddress({ lat, lng, from: 1 }).catch(reportFault)
    return { found, rough, reply, address: reply?.code ? undefined : reply?.data?.showapi_res_body?.formatted_address }
  } finally {
    hide()
  }
}
