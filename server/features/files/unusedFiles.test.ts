import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test, vi } from 'vitest'
import { formOf, uploadOffice } from '~/tests/uploadOffice'

const [manager, colleague] = ['13800000001', '13800000002']
const { office, send, isThere } = uploadOffice()

test('at night goes what was never sent, in a chat or by a form; what is shown, secret or young stays', async () => {
  const { scheduledJobs, files, im } = office().office
  const month = new Date(Date.now() - 31 * 86_400_000)
  const upload = async (fields = {}, path?: string, time = month) => {
    const { id } = (await send(colleague, formOf(3, undefined, fields), path)).data
    utimesSync(files.path(files.attachments.get(id)!), time, time)
    return id
  }
  const [unsent, young, card, shown] = [
    await upload(),
    await upload({}, undefined, new Date()),
    await upload({}, '/api/v1/real/idcard/upload'),
    await upload(),
  ]
  const [kept, packed, forgotten] = [1, 2, 3].map(at => {
    const { id, key } = files.attachments.add({
      key: `${at}`.repeat(24),
      fileName: '图.png',
      contentType: '',
      size: 3,
      bizCode: 'im',
      bizId: '',
      organizationId: null,
      userId: office().account(colleague).id,
      secret: true,
    })
    mkdirSync(dirname(files.path({ key })), { recursive: true })
    writeFileSync(files.path({ key }), 'abc')
    utimesSync(files.path({ key }), month, month)
    return { id, url: `/files/${key}/a.png` }
  })
  const say = (content: object) =>
    office().office.atomic(() =>
      im.send(
        office().account(colleague).imId,
        { type: 0, target: office().account(manager).imId, line: 0 },
        content as { type: number },
      ),
    )
  say({ type: 3, remoteMediaUrl: kept.url })
  say({
    type: 11,
    binaryContent: Buffer.from(JSON.stringify({ ms: [{ remoteMediaUrl: packed.url }] })).toString('base64'),
  })
  await office().as(colleague)('PUT', 'user/avatar', { avarter: files.address(files.attachments.get(shown)!) })
  const half = files.arriving('half')
  writeFileSync(half, '')
  utimesSync(half, month, month)

  await scheduledJobs.tick(Date.now() + 24 * 3_600_000)
  await vi.waitFor(() =>
    expect([isThere(unsent), isThere(forgotten.id), existsSync(half)]).toEqual([false, false, false]),
  )
  expect([young, card, kept.id, packed.id, shown].map(isThere)).toEqual([true, true, true, true, true])
})
