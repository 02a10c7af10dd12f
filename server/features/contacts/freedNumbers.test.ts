import { beforeAll, expect, test } from 'vitest'
import { staffOffice } from '~/tests/staffOffice'

const [boss, tech] = ['13800000001', '13800000003']
const { office, idOf, home, nameOf, wait, file, pass, leave, entryOf, person, place, ownerOf } = staffOffice()
beforeAll(() => void office().office.staff.manage(idOf(tech), [home()]))
const payFor = async (mobile: string, title: string) => {
  const userId = idOf(mobile)
  await office().as(boss)('POST', 'person/wages', { userId, basicSalary: '1', payableSalary: '1', leftAmount: '1' })
  return office().as(boss)('POST', 'person/wages/release', { title, personWagesDtos: [{ userId }] })
}
const enter = (mobile: string, name: string, approver = boss) => pass(boss, 41, entryOf(mobile, name), approver)

test('whoever gets the number of somebody who has left never becomes that person, who has their own back when they return', async () => {
  const singer = '13900000008'
  const { name } = office().account(singer)
  const { staff, settings } = office().office
  const old = idOf(singer)
  await payFor(singer, '11月工资条')
  const slips = async () => (await office().as(singer)('GET', 'person/wages/own/list')).data.length
  const tried = async (employeeName: string) => (await file(boss, 41, entryOf(singer, employeeName), tech)).msg
  await leave(singer)
  expect(await tried('新同事')).toBe(`该手机号曾属于已离职的${name}，请先由系统管理员释放`)
  expect((await file('13900000022', 41, entryOf(singer, '新同事'), '13900000024')).msg, 'elsewhere in the group').toBe(
    '该手机号曾属于离职人员，请先由系统管理员释放',
  )
  settings.locked = [singer]
  expect(await tried(` ${name}`)).toBe('该手机号已停用，请先由系统管理员恢复')

  const ownerAfter = async (days: number) => {
    await wait(days)
    return staff.accounts.first({ mobile: singer })?.id
  }
  expect([await ownerAfter(91), (settings.locked = []), await ownerAfter(1)], 'as long as it is locked').toEqual([
    old,
    [],
    undefined,
  ])

  await enter(singer, '新同事', tech)
  expect([await slips(), office().account(singer).name]).toEqual([0, '新同事'])
  await leave(singer)
  const next = idOf(singer)
  await wait(60)
  await slips()
  expect([await ownerAfter(60), await ownerAfter(31)], 'as long as they open the app').toEqual([next, undefined])
  await enter(singer, name, tech)
  expect([idOf(singer), await slips()]).toEqual([old, 1])
})

test('whose place an earlier version has closed keeps their number: both come back with the line’s removal', async () => {
  const { staff } = office().office
  const closed = person('封了的', [home()])
  staff.endPlace(place(closed.mobile)!)
  const { id } = staff.left.first({ userId: closed.id })!
  staff.left.change(id, { closedBy: `${closed.mobile}@${nameOf(home())}` })
  await wait(100)
  await wait(1)
  expect(ownerOf(closed.mobile)).toBe(closed.id)
})
