import { expect, test } from 'vitest'
import { getFormattedDate } from '~/model/rules/dates'
import { newcomer, staffOffice } from '~/tests/staffOffice'

const [boss, head] = ['13800000001', '13800000002']
const { office, idOf, pass } = staffOffice()

test('whoever joins by themselves is regular, without a first day until HR names it; who is new is on trial', async () => {
  const [mobile, recent] = ['15544444444', getFormattedDate()]
  const { staff } = office().office
  const here = staff.organizationsOf(idOf(boss))[0]
  staff.addAccount({ mobile, name: '老师傅', isRealName: 1 })
  const own = async () => (await office().as(mobile)('GET', 'employee/own')).data
  await office().as(mobile)('POST', `organization/join?organizationId=${here.id}`)
  const [{ organizationUserId }] = (await office().as(boss)('GET', 'organization/join/list?status=0')).data.records
  await office().as(boss)('PUT', `organization/join/${organizationUserId}/audit:pass`)
  expect(await own()).toMatchObject({ status: 1, entryDate: '', departmentName: '' })
  await pass(boss, 41, { ...newcomer, mobile, joinDate: '2016-03-01' }, head)
  expect(await own()).toMatchObject({ status: 1, entryDate: '2016-03-01', departmentName: '票务组' })

  await pass(boss, 41, { ...newcomer, mobile: '15555555555', joinDate: recent }, head)
  expect((await office().as('15555555555')('GET', 'employee/own')).data).toMatchObject({ status: 0, entryDate: recent })
})
