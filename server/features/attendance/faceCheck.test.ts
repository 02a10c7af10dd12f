import { beforeAll, expect, test } from 'vitest'
import { attendanceApi } from '~/model/api'
import { openStore } from '~/server/core/data/database'
import { clockRule, inside } from '~/tests/clocking'
import { clockingOffice } from '~/tests/clockingOffice'
import type { Office } from '../../core/office'
import { openFaces } from './faceCheck'

const { office, boss, at, member } = clockingOffice('2026-11-02T07:00:00')

beforeAll(async () => {
  await office().ask(boss, () => attendanceApi.addRule(clockRule('可补卡', [member('13800000002')])))
})

test('where the rule asks for a face, only the enrolled one clocks in', async () => {
  await at('2027-02-02T08:50:00')
  const worker = '13800000002'
  const [rule] = (await office().ask(worker, () => attendanceApi.getCommuting())).data
  const ruleCommutingParams = rule.ruleCommutingParams.map(param =>
    param.code === 'CLOCK_IN_TAKE_PHOTOS' ? { ...param, value: '1' } : param,
  )
  await office().ask(boss, () => attendanceApi.putClockAll(rule.id, { ruleCommutingParams }))

  const face = (shift: number) => Array.from({ length: 128 }, (_, at) => Math.sin(at + shift) / 8)
  const clock = async (faceMeasure?: number[]) =>
    (
      await office().ask(worker, () =>
        attendanceApi.clockIn({ ...inside, faceImage: 'A'.repeat(200_000), faceMeasure }),
      )
    ).msg
  expect((await office().ask(worker, () => attendanceApi.faceCheck())).data).toBe(false)
  expect(await clock(face(0))).toBe('您还未录入人脸信息')
  expect((await office().ask(worker, () => attendanceApi.addFaceInfo({ images: ['AAAA'] }))).msg).toBe(
    '照片中未检测到人脸，请重新采集',
  )
  expect(
    await office().ask(worker, () =>
      attendanceApi.addFaceInfo({ images: ['A'.repeat(300_000)], faceMeasure: face(0) }),
    ),
  ).toEqual({
    code: 0,
    msg: '上传成功',
    data: null,
  })
  // So does who waits to be let in.
  const newcomer = await office().ask('13800000009', () =>
    attendanceApi.addFaceInfo({ images: ['A'.repeat(300_000)], faceMeasure: face(0) }),
  )
  expect(newcomer.msg).toBe('上传成功')
  expect((await office().ask(worker, () => attendanceApi.faceCheck())).data).toBe(true)
  expect(await clock()).toBe('照片中未检测到人脸，请重新拍照')
  expect(await clock(face(1))).toBe('人脸与录入信息不符，请重新拍照')
  expect(await clock(face(0.1))).toBe('打卡成功')
})

test('faces enrolled before their model was written down count on, and say what made them, as new ones do', () => {
  const store = openStore(':memory:')
  store.steps([{ name: 'faces', run: 'CREATE TABLE face (userId INTEGER PRIMARY KEY, measure TEXT NOT NULL)' }])
  store.sql.exec("INSERT INTO face VALUES (1, '[1, 0]')")
  const faces = openFaces({ store, settings: {} as Office['settings'] })
  faces.keep(2, [0, 1])
  expect(() => faces.check(1, [1, 0.1])).not.toThrow()
  expect(() => faces.check(1, [0, 1])).toThrow('人脸与录入信息不符，请重新拍照')
  expect(store.query('SELECT userId, model FROM face').all()).toEqual([
    { userId: 1, model: 'face-api' },
    { userId: 2, model: 'face-api' },
  ])
})
