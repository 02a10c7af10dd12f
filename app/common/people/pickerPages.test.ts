import { expect, test } from 'vitest'
import { pickerAt } from './pickerPages'

test('an address names the choice that is meant, also as texts', () => {
  const people = '/subpkgApprove/pages/selectPeople/selectPeople'
  const directory = '/subpkg2/pages/directory/directory'
  for (const [path, query, name] of [
    [people, { picker: 'copyList', type: '1' }, 'copyList'],
    [people, { type: '1' }, 'approver'],
    [people, {}, 'approver'],
    [people, { type: 3, isShowCheck: 'true' }, 'applicant'],
    [people, { ismeet: true, isShowCheck: true, isReport: -1 }, 'meetPeople'],
    [directory, { meetiddata: [3] }, 'dirselectPeople'],
    [directory, { issingle: 'true', issetrespon: 'true', count: 2 }, 'responPeople'],
    ['/subpkg1/pages/microdisk/micPeople', { micPermission: 8, userList: [] }, 'inspectionReportMember'],
    ['/subpkgProject/pages/selectPeople/selectPeople', { type: 3, projectPrincipal: {} }, 'projectPrincipal'],
  ] as const)
    expect(pickerAt(path, query), `${path} ${JSON.stringify(query)}`).toBe(name)
})
