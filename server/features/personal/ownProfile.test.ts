import { expect, test } from 'vitest'
import { formOf, uploadOffice } from '~/tests/uploadOffice'

const colleague = '13800000002'
const { office, send } = uploadOffice()

test('a portrait is an own, open picture, stored by its short address', async () => {
  const set = async (avarter: string) => (await office().as(colleague)('PUT', 'user/avatar', { avarter })).code
  const { url } = (await send(colleague, formOf(3))).data
  expect(await set(`${url}?${'x'.repeat(1000)}`)).toBe(0)
  expect(office().account(colleague).avatar).toBe(url)
  const card = await send(colleague, formOf(3), '/api/v1/real/idcard/upload')
  const secret = office().office.files.address(office().office.files.attachments.get(card.data.id)!)
  const letter = (await send(colleague, formOf(3, '简历.pdf'))).data.url
  for (const wrong of [secret, letter, `${url}${'x'.repeat(1e6)}`]) expect(await set(wrong)).not.toBe(0)
})
