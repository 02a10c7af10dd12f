import { expect, test } from 'vitest'
import { userApi } from '~/model/api'
import { MessageContentType as Type } from '~/model/im/constants'
import type { Say, WireUser } from '~/model/im/wire'
import { createBorrowedNames } from '~/app/im/plugin/borrowedNames'
import { openLine } from './line'
import { openTestOffice } from './office'

const [boss, worker, guest] = ['13800000001', '13800000003', '13800000009']

test('where people say themselves who they are, nobody can be taken for a colleague', async () => {
  const own = await openTestOffice()
  const { staff, settings, im } = own.office
  settings.statesNames = true
  const [{ id: bossId, name, avatar }, me] = [boss, worker].map(own.account)
  const [company] = staff.organizationsOf(me.id)
  const state = async (who: string, name: string) =>
    (await own.ask(who, () => userApi.addprojectuser({ name }))).msg ?? ''
  const readBy = async (who: string, typeCode = 'SYSTEMNOTICE') =>
    (
      (await own.as(who)('GET', `message/notice/list?typeCode=${typeCode}&pageSize=50&organizationId=${company.id}`))
        .data.records as { name: string }[]
    ).map(it => it.name)

  // Their name, and that in a group, go by one rule.
  const everybody = new Map(staff.people(company.id).map(({ account }) => [account.imId, account]))
  const known = createBorrowedNames({
    users: new Map([...everybody].map(([uid, { name }]) => [uid, { uid, displayName: name } as WireUser])),
    friends: [...everybody.keys()],
  })
  for (const borrowed of [name, `${name}（新号）`, `【${name}】2`]) {
    expect(await state(worker, borrowed), borrowed).toBe('该姓名与同事相同，请加字区分')
    expect(known.isBorrowed(borrowed, { displayName: me.name }), borrowed).toBe(true)
  }
  expect(own.account(worker).name).toBe(me.name)
  expect(await state(worker, me.name), 'nothing has changed').toBe('提交成功')
  expect(await readBy(boss)).toEqual([])
  expect(await state(worker, '陈小北')).toBe('提交成功')
  expect(await readBy(boss)).toEqual([`${me.name}（${worker}）已将姓名改为陈小北`])

  // Before they join they may be called like anybody: whoever lets them in reads their number.
  expect(await state(guest, name)).toBe('提交成功')
  const joined = await own.as(guest)('POST', `organization/project/join?organizationId=${company.id}`)
  expect(joined.code).toBe(0)
  const shown = `${name}（${guest}）`
  expect((await readBy(boss))[0]).toBe(`${shown}申请加入${company.name}`)
  expect((await own.as(boss)('GET', 'organization/join/list?status=0')).data.records[0].userName).toBe(shown)

  // A portrait is a picture of one's own.
  const borrowedFace = avatar || own.office.files.address(own.office.files.attachments.first({ userId: bossId })!)
  expect((await own.ask(worker, () => userApi.putImage({ avarter: borrowedFace }))).msg).toBe('请重新上传图片')

  // Whoever calls a group by a colleague's name is named in it.
  const said: Say[] = []
  const line = await openLine(own.address, it => said.push(it))
  const token = im.tokens.issue(me.id, 'phone', 2)
  await line.ask('hello', { token, clientId: 'phone', platform: 2, position: 0, records: 0 })
  const group = { name, portrait: '', extra: '', type: 0, members: [staff.accounts.get(bossId)!.imId] }
  const { groupId } = await line.ask('createGroup', group)
  const messages = () => said.flatMap(it => (it.say === 'batch' ? it.messages : []))
  const created = () =>
    messages().find(it => it.conversation.target === groupId && it.content.type === Type.CreateGroup_Notification)
  await expect.poll(created).toMatchObject({ from: me.imId })
  line.close()
  await own.close()
})
