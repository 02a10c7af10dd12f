/*
 * Uploads as different accounts until the room for them runs out: without a company all that was
 * sent counts, at work what no record shows. No account is used in both tests, so none starts with
 * room that another test has taken.
 */
import { expect, test } from 'vitest'
import { shares } from '~/server/core/requests/accountLimits'
import { formOf, uploadOffice } from '~/tests/uploadOffice'
import { kind } from './records'

const stranger = '13800000009'
const { office, send } = uploadOffice()

test('people without a company store 50 MB, however many files come at once; a flood of fields stops nobody', async () => {
  const replies = await Promise.all(
    [1, 2, 3].map(() =>
      fetch(`${office().address}/api/v1/attachment/upload`, {
        method: 'POST',
        headers: { authorization: `Bearer ${office().token(stranger)}` },
        body: formOf(20e6),
      }).then(reply => reply.json()),
    ),
  )
  // Any two fit, since 20 and 20 MB make 40, but a third on its way with them would make 60.
  expect(replies.filter(({ code }) => !code)).toHaveLength(2)
  const many = formOf(
    10,
    undefined,
    Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`field ${at}`, 'x'.repeat(1e6)])),
  )
  expect((await send(stranger, many)).msg).toBe('提交的内容过大，请精简或压缩后重试')
  expect((await send(stranger, formOf(10))).code).toBe(0)
})

test('thousands of empty files end, too, and at work those that nothing shows', async () => {
  let taken = 0
  // An empty file weighs 250,000 bytes, so 200 of them fill 50,000,000 and the last one is
  // refused.
  for (let at = 0; at < 201; at++) if (!(await send('13800000006', formOf(0))).code) taken++
  expect(taken).toBe(200)
  const { stored } = shares.employee
  shares.employee.stored = 300_000
  const notes = kind<{ text: string }>(office().office.store, 'note')
  const afterFour = async (mobile: string, isShown: boolean) => {
    for (const at of [1, 2, 3, 4]) {
      office().office.files.attachments.add({
        key: `${mobile}-${at}`,
        fileName: 'a',
        contentType: '',
        size: 1,
        bizCode: '',
        bizId: '',
        organizationId: null,
        userId: office().account(mobile).id,
      })
      if (isShown) notes.add({ text: `/files/${mobile}-${at}/a` })
    }
    // Unshown, the four count 25,000 each and leave 200,000 of 300,000, too little for the 250,000
    // that even an empty upload weighs. They must be added before it, as a colleague's room is
    // remembered for three seconds.
    return (await send(mobile, formOf(0))).msg
  }
  expect([await afterFour('13800000003', true), await afterFour('13800000004', false)]).toEqual([
    '上传成功',
    '未提交的附件过多，请先提交或删除',
  ])
  shares.employee.stored = stored
})
