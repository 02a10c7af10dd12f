/*
 * Turns a record's versions into a sheet of numbered options and hands back the array index of the
 * chosen one, so callers must look it up in the same array.
 */
import type { PmChangeRecord } from '~/model/records/projects'
import { versionName } from '~/app/common/decisions/compare'
import { pickOne } from '~/app/common/form/pick'
import { toast } from '~/app/frame/messages'

/** The place of a version in the list, the newest first. */
export const pickVersion = async (versions: PmChangeRecord[], now?: number) => {
  if (!versions.length) return toast('暂无历史版本')
  const options = versions.map(({ changeUserName, createTime }, at) => ({ code: at, name: `${versionName(versions.length, at)}　${changeUserName}　${createTime.slice(0, 16)}` }))
  const at = await pickOne(options, now, { title: '历史版本' })
  // Index 0 is a real choice, so only undefined and empty text count as none.
  return at === undefined || at === '' ? undefined : Number(at)
}
