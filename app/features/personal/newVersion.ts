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

export interface VersionInfo {
  describe: string
  edition_url: string
  edition_force: Flag
  package_type: Flag
  edition_issue: Flag
  edition_number: Flag
  edition_name: string
  edition_silence: Flag
}

const isOn = (flag: Flag) => Number(flag) === 1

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

/** Looks for a newer version; the manual check answers in words. Answers the newer version's name. */
export const checkVersion = async (manual: boolean): Promise<string | undefined> => {
  const page = topPage()
  let published: Published | null = null
  try {
    const { data } = await send<Envelope<Published | null>>(`${serverUrl}api/v1/common/version/publish`, {
      method: 'GET',
    })
    if (data.code === 0) published = data.data
  } catch (error) {
    reportFault(error)
    if (manual) toast('操作失败请稍后再试')
  }
  if (!published) return
  const info: VersionInfo = {
    describe: published.description,
    edition_url: published.editionUrl,
    edition_force: published.editionForce,
    package_type: published.packageType,
    edition_issue: published.editionIssue,
    edition_number: published.editionNumber,
    edition_name: published.editionName,
    edition_silence: published.editionSilence,
  }
  if (!manual) note(info.edition_name)
  if (Number(info.edition_number) > versionCode && isOn(info.edition_issue)) {
    if (manual) note(info.edition_name)
    const silent = isOn(info.package_type) && isOn(info.edition_silence)
    const known = isInstalled(info.edition_number)
    if (silent && !known) install(info.edition_number)
    else if ((manual || !known) && topPage() === page)
      void openPage('/pages/misc/UpdatePage', { obj: JSON.stringify(info) })
    return info.edition_name
  }
  const rollback = `${info.edition_number} again`
  if (isOn(published.isRollback) && !isInstalled(rollback)) install(rollback)
  else if (manual) toast('当前已是最新版本')
}
