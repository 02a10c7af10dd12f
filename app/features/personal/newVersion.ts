import { shallowRef } from 'vue'
import type { Envelope } from '~/model/api/service'
import { versionCode, versionName } from '~/model/version'
import { toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { reload } from '~/app/frame/history'
import { send } from '~/app/frame/http'
import { openPage, topPage } from '~/app/frame/pages'
import { lasting, storage } from '~/app/frame/storage'
import { serverUrl } from '~/app/common/buildSettings'

type Flag = number | string
interface Published {
  description: string
  editionUrl: string
  editionForce: Flag
  packageType: Flag
  editionIssue: Flag
  editionNumber: Flag
  editionName: string
  editionSilence: Flag
  isRollback: Flag
}

export const isOn = (flag: Flag) => Number(flag) === 1

declare module '~/app/frame/storage' {
  interface StorageKeys {
    appVersion: string
    /** By which version of the app it was seen. */
    appVersionSeenBy: string
  }
  interface LastingKeys {
    /** The edition for which the app was last sent to reload. */
    installed: string
  }
}

/** The app is its own package: a reload brings the newest build. Nobody is sent there twice, since the office may not have it yet. */
export const install = (edition: Flag) => {
  lasting.set('installed', String(edition))
  reload()
}
const isInstalled = (edition: Flag) => lasting.get('installed') === String(edition)

const note = (name: string) => {
  storage.set('appVersion', name)
  storage.set('appVersionSeenBy', versionName)
}
/** The newest version that a check has seen; what an earlier app saw is no news after its update. */
export const newestVersion = () => {
  const isPast = (storage.get('appVersionSeenBy') ?? versionName) !== versionName
  return (isPast ? undefined : storage.get('appVersion')) ?? versionName
}

const askOffice = async () => {
  const { data } = await send<Envelope<Published | null>>(`${serverUrl}api/v1/common/version/publish`, {
    method: 'GET',
  })
  return data.code === 0 ? data.data : null
}

/** What the office offers, in its own words. */
export const offered = shallowRef<Published>()
/** Answers whether there is a newer one. */
const offer = (published: Published) => {
  const isNewer = Number(published.editionNumber) > versionCode && isOn(published.editionIssue)
  offered.value = isNewer ? published : undefined
  return isNewer
}
/** Anything may have opened the window that offers it. */
export const findOffered = async () => {
  const published = await askOffice()
  return !!published && offer(published)
}

/** Looks for a newer version; the manual check answers in words. Answers the newer version's name. */
export const checkVersion = async (manual: boolean): Promise<string | undefined> => {
  const page = topPage()
  let published: Published | null = null
  try {
    published = await askOffice()
  } catch (error) {
    reportFault(error)
    if (manual) toast('操作失败请稍后再试')
  }
  if (!published) return
  const { editionName, editionNumber, editionSilence, packageType, isRollback } = published
  if (!manual) note(editionName)
  if (offer(published)) {
    if (manual) note(editionName)
    const silent = isOn(packageType) && isOn(editionSilence)
    const known = isInstalled(editionNumber)
    if (silent && !known) install(editionNumber)
    else if ((manual || !known) && topPage() === page) void openPage('/pages/misc/UpdatePage')
    return editionName
  }
  const rollback = `${editionNumber} again`
  if (isOn(isRollback) && !isInstalled(rollback)) install(rollback)
  else if (manual) toast('当前已是最新版本')
}
