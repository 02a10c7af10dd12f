import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openLine } from '~/tests/line'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const staff = '13800000003'

test('a phone hears at once that it has a notice, and when the subject of one has changed', async () => {
  const { id } = office.account(staff)
  const heard: string[][] = []
  const line = await openLine(office.address, said => said.say === 'changed' && heard.push(said.what))
  await line.ask('hello', {
    token: office.office.im.tokens.issue(id, 'phone', 1),
    clientId: 'phone',
    platform: 1,
    position: 0,
    records: 0,
  })
  const { notices, atomic } = office.office
  expect(() =>
    atomic(
      () => (
        notices.send([id], { typeCode: 'NOTICE', name: '没有发生', asks: false }),
        office.office.staff.accounts.change(-1, {})
      ),
    ),
  ).toThrow()
  atomic(() => notices.send([id, id], { typeCode: 'NOTICE', name: '请开会', asks: true, linkId: 77 }))
  notices.send([id], { typeCode: 'NOTICE', name: '请交报告', asks: true })
  await vi.waitFor(() => expect(heard).toEqual([expect.arrayContaining(['notices'])]))
  notices.touch(77)
  await vi.waitFor(() => expect(heard).toHaveLength(2))
})
