import { refuse } from '../../core/refusal'
import type { Staff } from '../../core/people/staff'

export interface Turned {
  /** How often it was changed, and who did it last. */
  turn?: number
  by?: number
}

/** What somebody else has changed since a form was opened isn't lost under what the form sends; `seen` is its `turn` then. */
export const nextTurn = (
  { accounts }: Pick<Staff, 'accounts'>,
  { turn = 0, by }: Turned,
  userId: number,
  seen?: number,
): Required<Turned> => {
  if (by && by !== userId && seen !== undefined && seen !== turn)
    refuse(`${accounts.get(by)?.name ?? '其他管理员'}刚刚修改过，请返回后重新打开`)
  return { turn: turn + 1, by: userId }
}
