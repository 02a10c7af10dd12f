/*
 * Checks the sheet of a row against a table of cases, and then who may act on a record's own page.
 * Labels are joined into one text, so their order counts too.
 */
import { expect, test } from 'vitest'
import { actionsOf, mayDo } from './projectRowActions'

test('what a row offers: by role, state and project', () => {
  const applicant = { isApplicationUser: true, isAuditUser: false }
  const approver = { isApplicationUser: false, isAuditUser: true }
  const both = { isApplicationUser: true, isAuditUser: true }
  const neither = { isApplicationUser: false, isAuditUser: false }
  // An empty text means no sheet: the row opens its record at once.
  const offers = (kind: Parameters<typeof actionsOf>[0], who: typeof both, auditResult: number, projectStatus = 1) =>
    actionsOf(kind, { ...who, auditResult, projectStatus })
      .map(({ label }) => label)
      .join(' ')
  // Result 1 is passed and 2 rejected. A project in state 3 still offers its audit to somebody who
  // only approves, while a user with both roles gets none in state 4, since that branch also needs
  // the project to be open.
  for (const [kind, who, result, status, labels] of [
    ['project', applicant, 1, 1, '查看详情 项目变更'],
    ['project', applicant, 1, 3, '查看详情'],
    ['project', approver, 0, 3, '查看详情 项目审批'],
    ['project', approver, 2, 1, '查看详情'],
    ['project', both, 1, 1, '查看详情 项目变更 项目审批'],
    ['project', both, 0, 1, '查看详情 项目审批'],
    ['project', both, 0, 4, '查看详情'],
    ['project', neither, 1, 1, ''],
    ['progress', approver, 0, 2, '查看详情'],
    ['archives', both, 1, 4, '查看详情 档案审批 附件管理'],
    ['archives', neither, 1, 1, '查看详情'],
    ['archives', neither, 0, 1, ''],
    ['project', both, 2, 1, '查看详情'],
    ['contract', both, 1, 1, '查看详情 合同变更'],
    ['contract', both, 2, 1, '查看详情 合同审批'],
    ['contract', approver, 1, 3, '查看详情'],
    ['risk', neither, 0, 1, '查看详情'],
    ['daily', neither, 0, 1, ''],
  ] as const)
    expect(offers(kind, who, result, status), `${kind} ${JSON.stringify(who)} ${result} ${status}`).toBe(labels)
})

test('who comes to decide or to change only reads where the office says that it isn’t theirs', () => {
  // The empty record stands for an office that doesn't say whose it is: only an explicit false
  // refuses.
  const [own, others] = [true, false].map(is => ({ isAuditUser: is, isApplicationUser: is }))
  for (const purpose of ['audit', 'change'] as const)
    expect(
      [own, others, {}].map(record => mayDo(purpose, record)),
      purpose,
    ).toEqual([true, false, true])
  expect(mayDo('view', others)).toBe(true)
})
