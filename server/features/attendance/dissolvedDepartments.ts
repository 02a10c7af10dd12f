import { isSpared, ruleFor } from '~/model/rules/attendance/ruleOfPerson'
import { nodeTypes } from '~/model/rules/personOrDepartment'
import type { Office } from '../../core/office'
import { byPlace, type Member } from './boundPeople'
import type { Rules } from './storedRules'

interface Heirs {
  bound: Member[]
  spared: Member[]
}

/** The rules of dissolved departments stay with their people, until another department has a rule for them. */
export const keepHeirs = (staff: Office['staff'], rules: Pick<Rules, 'rules' | 'of' | 'departmentsOf'>) =>
  staff.onDissolve(gone => {
    const [{ organizationId }] = gone
    const ids = new Set(gone.map(({ id }) => id))
    const all = rules.of(organizationId)
    const departmentsOf = byPlace(departmentId => rules.departmentsOf(organizationId, departmentId))
    const after = [organizationId]
    const heirsOf = new Map<number, Heirs>()
    for (const place of staff.people(organizationId)) {
      const { userId, account, departmentId } = place
      if (!departmentId || !ids.has(departmentId)) continue
      const before = departmentsOf(departmentId)
      const person = { ...place, id: userId, departments: before }
      const heir: Member = {
        objectType: nodeTypes.person,
        objectId: userId,
        objectName: account.name,
        isHeir: true,
      }
      const [then, now] = [before, after].map(departments => ruleFor({ id: userId, departments }, all))
      for (const name of ['commute', 'outside'] as const) {
        const rule = then[name]
        if (!rule) continue
        const { bound, spared } = heirsOf.get(rule.id) ?? { bound: [], spared: [] }
        const losesRule = now[name]?.id !== rule.id
        const losesFreedom = isSpared(rule, person) && !isSpared(rule, { ...person, departments: after })
        if (losesRule) bound.push(heir)
        if (losesFreedom) spared.push(heir)
        heirsOf.set(rule.id, { bound, spared })
      }
    }
    for (const [ruleId, { bound, spared }] of heirsOf) {
      const { ruleMembers, ruleWhiteList } = rules.rules.get(ruleId)!
      if (bound.length || spared.length)
        rules.rules.change(ruleId, {
          ruleMembers: [...ruleMembers, ...bound],
          ruleWhiteList: [...ruleWhiteList, ...spared],
        })
    }
  })
