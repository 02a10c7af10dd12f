import { spawnSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openTestOffice } from '~/tests/office'
import { openDevices } from './devices'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [boss, tech, sister] = ['13800000001', '13800000003', '13900000022']
const hasTool = !spawnSync('ffmpeg', ['-version']).error

const addCamera = (more: object = {}) => {
  const { staff, store } = office.office
  const organizationId = staff.organizationsOf(office.account(boss).id)[0].id
  const none = { marking: '', manufacturer: '', directorName: '', directorPhone: '', mountAddress: '', clientId: '', subTopic: '', pubTopic: '', extranetIP: '', extranetPort: '' }
  return openDevices(store).devices.add({
    ...none, organizationId, deviceType: 6, agreementType: 2, name: '正门', number: '1', addressIP: '127.0.0.1', username: 'eye', password: '', port: '554', channelNum: '101',
    isHaveRule: 0, revertType: 0, isPassengerFlow: 0, isThermalLmaging: 0, isReplay: 1, groups: [], createTime: '', isSimulated: 1, ...more,
  }).id
}
const watch = (who: string, id: number, path = 'live') => fetch(`${office.address}/api/v1/device/camera/${id}/${path}`, { headers: { authorization: `Bearer ${office.token(who)}` } })
const firstBytes = async (reply: Response, least: number) => {
  const reader = reply.body!.getReader()
  let bytes = Buffer.alloc(0)
  while (bytes.length < least) bytes = Buffer.concat([bytes, (await reader.read()).value!])
  await reader.cancel()
  return bytes
}

test('colleagues watch a camera, each from a whole picture on; without the tool they read why not', async () => {
  const id = addCamera()
  const refused = (await (await watch(sister, id)).json()) as { code: number }
  expect(refused.code).toBe(403)
  const first = await watch(boss, id)
  if (!hasTool) return expect(((await first.json()) as { msg: string }).msg).toMatch('未安装视频组件')
  expect(first.headers.get('content-type')).toMatch(/^video\/mp4; codecs="avc1\.[0-9a-f]{6}"$/)
  const second = await watch(tech, id)
  for (const reply of [first, second]) {
    const bytes = await firstBytes(reply, 50_000)
    expect(bytes.toString('latin1', 4, 8)).toBe('ftyp')
    // An H.264 picture that needs no other one is of kind 5.
    const from = bytes.indexOf('mdat') + 4
    const kinds = []
    for (let at = from; at + 5 < bytes.length && kinds.length < 4; at += 4 + bytes.readUInt32BE(at)) kinds.push(bytes[at + 4] & 31)
    expect(kinds).toContain(5)
  }
})

test('an address that is none reaches no network', async () => {
  const id = addCamera({ isSimulated: undefined, addressIP: "x' /etc/passwd", isReplay: 0 })
  const said = async (path?: string) => ((await (await watch(boss, id, path)).json()) as { msg: string }).msg
  expect(await said()).toBe('摄像头地址不正确，请修改设备')
  expect(await said('replay?from=2026-11-02 08:00:00&to=2026-11-02 09:00:00')).toBe('该摄像头不支持回放')
})
