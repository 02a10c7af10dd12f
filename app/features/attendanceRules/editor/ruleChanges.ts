import type { ClockRule, RuleMember } from '~/model/records/attendance'
import { freeHours } from '~/model/rules/attendance/clockTypes'
import { flatMembers } from '~/model/rules/attendance/ruleOfPerson'
import { settingOf } from '~/model/rules/attendance/clockRuleSettings'
import { isSame } from '~/model/rules/formFields'
import type { Draft } from '../ruleDraft'
import { membersOf, type Node, nodesOf } from '../pickedMembers'

export const draftFrom = ({ ruleMembers, ruleWhiteList, ...terms }: ClockRule): Draft => ({
  ...terms,
  members: nodesOf(ruleMembers),
  spared: nodesOf(ruleWhiteList),
})
/** As the office is told of it. */
export type Terms = Omit<Draft, 'id' | 'members' | 'spared'> & Pick<ClockRule, 'ruleMembers' | 'ruleWhiteList'>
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
export const changesOf = (before: ClockRule, now: Terms) => ({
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

const among = (list: RuleMember[]) => {
  const keys = new Set(list.map(keyOf))
  return (member: RuleMember) => keys.has(keyOf(member))
}
/** Who was ticked and unticked here, in the list as it stands now. */
const repicked = (mine: Node[], then: RuleMember[] | null, stands: RuleMember[] | null) => {
  const { came, went } = membersChange(then, membersOf(mine))
  const isNew = among(came)
  const own = mine.filter(node => membersOf([node]).some(isNew))
  const isOther = among([...went, ...membersOf(own)])
  return [...nodesOf(flatMembers(stands).filter(member => !isOther(member))), ...own]
}

/** All is as the office has it, but for what was changed here; where a colleague has changed the same, theirs stands (`clashes`). */
export const rebased = (now: Draft, before: ClockRule, fresh: ClockRule) => {
  const clashes: string[] = []
  const one = <T>(label: string, { then, said, stands }: { then: T; said: T; stands: T }) => {
    if (isSame(then, stands)) return said
    if (!isSame(then, said) && !isSame(said, stands)) clashes.push(label)
    return stands
  }
  const [opened, stands] = [before, fresh].map(draftFrom)
  const part = <Name extends 'name' | 'selfChooseShift' | 'clockShifts'>(label: string, name: Name) =>
    one<Draft[Name]>(label, { then: opened[name], said: now[name], stands: stands[name] })
  const rule: Draft = {
    ...stands,
    name: part('规则名称', 'name'),
    selfChooseShift: part('成员自选班次', 'selfChooseShift'),
    ...(now.clockType === freeHours ? { clockShifts: part('工作日', 'clockShifts') } : {}),
    ruleCommutingParams: fresh.ruleCommutingParams.map(param => ({
      ...param,
      value: one(param.name ?? param.code, {
        then: settingOf(before, param.code),
        said: settingOf(now, param.code),
        stands: param.value,
      }),
    })),
    members: repicked(now.members, before.ruleMembers, fresh.ruleMembers),
    spared: repicked(now.spared, before.ruleWhiteList, fresh.ruleWhiteList),
  }
  return { rule, clashes }
}
/** Their pages show how it is now. */
export const clashText = (clashes: string[]) => `${clashes.join('、')}已被他人修改，现显示最新内容，请核对后提交`
