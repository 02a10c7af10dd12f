import type { Envelope } from '~/model/api/service'
import type { PmChangeRecord } from '~/model/records/projects'
import { versionName } from '~/app/common/decisions/compareVersions'
import { pickOne } from '~/app/common/form/pickValue'
import { showRefusal } from '~/app/common/showReply'
import { useSubmit } from '~/app/common/useSubmit'
import { toast } from '~/app/frame/dialogs'
import { here } from '~/app/frame/whilePageShows'

/** Asks for a record's earlier versions, and which of them to hold it against, as it stands by now: a change may have passed while its form was open. */
export const useVersions = <T>(
  ask: () => Promise<Envelope<PmChangeRecord[]>>,
  read: () => Promise<Envelope<T>>,
  open: (now: T, versions: PmChangeRecord[], at: number) => unknown,
) => {
  const { press } = useSubmit()
  return () =>
    press(async () => {
      const [reply, now] = await here(Promise.all([ask(), read()]))
      if (showRefusal(reply) || showRefusal(now)) return
      const at = await pickVersion(reply.data)
      if (at !== undefined) await open(now.data, reply.data, at)
    })
}

/** The place of a version in the list, the newest first. */
export const pickVersion = async (versions: PmChangeRecord[], now?: number) => {
  if (!versions.length) return toast('暂无历史版本')
  const options = versions.map(({ changeUserName, createTime }, at) => ({
    code: at,
    name: `${versionName(versions.length, at)}　${changeUserName}　${createTime.slice(0, 16)}`,
  }))
  const at = await pickOne(options, now, { title: '历史版本' })
  return at === undefined || at === '' ? undefined : Number(at)
}
