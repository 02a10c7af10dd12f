import { mergeChanges } from '~/model/rules/mergeChanges'
import type { Asked } from '../../core/requests/http'
import { refuse } from '../../core/refusal'
import type { Staff } from '../../core/people/staff'

type Member = { id: number; name: string }
export const idsOf = (members: Member[]) => [...new Set(members.map(({ id }) => id))]
/** Who is to be on a list once this choice counts: whom others have added or removed meanwhile stays so. */
export const wantedOf = ({ members, opened }: { members: Member[]; opened?: number[] }, now: number[]) =>
  mergeChanges({ ids: now }, { ids: idsOf(members) }, { ids: opened ?? now }).changes.ids ?? now

export const checkColleagues = (
  { colleagues }: Pick<Staff, 'colleagues'>,
  { user }: Pick<Asked, 'user'>,
  added: Member[],
) => {
  const isColleague = colleagues(user.id)
  const stranger = added.find(({ id }) => !isColleague(id))
  if (stranger) refuse(`${stranger.name || '所选人员'}已不在组织机构中，请重新选择`)
}
