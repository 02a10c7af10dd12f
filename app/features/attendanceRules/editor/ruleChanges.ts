import type { ClockRule, RuleMember } from '~/model/records/attendance'
import { freeHours } from '~/model/rules/attendance/clockTypes'
import { flatMembers } from '~/model/rules/attendance/ruleMembers'
import { settingOf } from '~/model/rules/attendance/clockRuleSettings'
import { isSame } from '~/model/rules/formFields'
import type { Draft } from '../ruleDraft'

const parts = ['name', 'selfChooseShift', 'ruleMembers', 'ruleWhiteList'] as const
export const keyOf = ({ objectId, objectType }: RuleMember) => `${objectId}-${objectType}`
const plain = (value: unknown) =>
  JSON.stringify(
    Array.isArray(value)
      ? flatMembers(value as RuleMember[])
          .map(keyOf)
          .sort()
      : (value ?? []),
  )

/** Who was ticked and unticked here. */
export const membersChange = (before: RuleMember[] | null | undefined, now: RuleMember[] | null | undefined) => {
  const lists = [before, now].map(flatMembers)
  const [known, wanted] = lists.map(list => new Set(list.map(keyOf)))
  return {
    came: lists[1].filter(member => !known.has(keyOf(member))),
    went: lists[0].filter(member => !wanted.has(keyOf(member))),
  }
}
const lists = ['ruleMembers', 'ruleWhiteList'] as const

/** What the editor's button sends of a saved rule: the rest may be another manager's by now. */
export const changesOf = (before: ClockRule, now: Omit<Draft, 'id'>) => ({
  clockType: now.clockType,
  ...Object.fromEntries(parts.filter(part => plain(before[part]) !== plain(now[part])).map(part => [part, now[part]])),
  changed: Object.fromEntries(
    lists
      .filter(part => plain(before[part]) !== plain(now[part]))
      .map(part => [part, membersChange(before[part], now[part])]),
  ),
  // Other types change their times on pages of their own.
  ...(now.clockType === freeHours && JSON.stringify(before.clockShifts) !== JSON.stringify(now.clockShifts)
    ? { clockShifts: now.clockShifts }
    : {}),
  ruleCommutingParams: now.ruleCommutingParams.filter(({ code, value }) => value !== settingOf(before, code)),
})

/** How what is sent stood when the editor was opened; people are told by who came and went. */
export const openedOf = (before: ClockRule, sent: ReturnType<typeof changesOf>) => ({
  ...Object.fromEntries(
    (['name', 'selfChooseShift', 'clockShifts'] as const)
      .filter(part => part in sent)
      .map(part => [part, before[part]]),
  ),
  ruleCommutingParams: before.ruleCommutingParams.filter(({ code }) =>
    sent.ruleCommutingParams.some(param => param.code === code),
  ),
})

/** A colleague was quicker: theirs stands where both changed the same (`clashes`), and what was changed here alone stays. */
export const rebased = <Now extends Pick<Draft, 'name' | 'clockType' | 'clockShifts' | 'ruleCommutingParams'>>(
  now: Now,
  before: ClockRule,
  fresh: ClockRule,
) => {
  const clashes: string[] = []
  const one = <T>(label: string, { then, said, stands }: { then: T; said: T; stands: T }) => {
    if (isSame(then, stands)) return said
    if (!isSame(then, said) && !isSame(said, stands)) clashes.push(label)
    return stands
  }
  const rule: Now = {
    ...now,
    name: one('规则名称', { then: before.name, said: now.name, stands: fresh.name }),
    clockShifts:
      now.clockType === freeHours
        ? one<Draft['clockShifts']>('工作日', {
            then: before.clockShifts,
            said: now.clockShifts,
            stands: fresh.clockShifts,
          })
        : fresh.clockShifts,
    ruleCommutingParams: now.ruleCommutingParams.map(param => ({
      ...param,
      value: one(param.name ?? param.code, {
        then: settingOf(before, param.code),
        said: param.value,
        stands: settingOf(fresh, param.code),
      }),
    })),
  }
  return { rule, clashes }
}
/** Their pages show how it is now. */
export const clashText = (clashes: string[]) => `${clashes.join('、')}已被他人修改，现显示最新内容，请核对后提交`
