import { expect, test, vi } from 'vitest'
import { type Envelope, sendWith } from '~/model/api/service'
import { TransferError } from '~/app/frame/http'
import { networkReturns } from '~/app/frame/pictures'
import { phoneStorage } from '~/tests/phoneStorage'

vi.stubGlobal('localStorage', phoneStorage())
const { lasting, storage } = await import('~/app/frame/storage')
const { toastState } = await import('~/app/frame/dialogs')
vi.stubGlobal('document', Object.assign(new EventTarget(), { querySelectorAll: () => [] }))
vi.stubGlobal('addEventListener', () => {})
const { sendFinishedLesson } = await import('./finishedLesson')

const waiting = () =>
  lasting
    .keys('outbox ')
    .map(key => lasting.get(key)!)
    .map(({ userId, body }) => [userId, body.sectionId])
    .sort()

test('what was learned waits until the office has taken it; what it refuses is told once and dropped', async () => {
  let office: (section: unknown) => Envelope = () => ({ code: 0, msg: '', data: null })
  const asked: unknown[] = []
  sendWith(async (_, __, data) => {
    const { sectionId } = data as { sectionId: number }
    asked.push(sectionId)
    return office(sectionId)
  })
  const settled = () => new Promise(resolve => setTimeout(resolve))
  storage.set('token', 'a')
  storage.set('userId', 1)
  storage.set('OrganizingId', 7)

  office = () => {
    throw new TransferError('network')
  }
  sendFinishedLesson({ trainingId: 5, sectionId: 51 })
  await settled()
  office = () => ({ code: 502, msg: '', data: null })
  sendFinishedLesson({ trainingId: 5, sectionId: 52 })
  await settled()
  expect(waiting()).toEqual([
    [1, 51],
    [1, 52],
  ])

  // Somebody else uses the phone: it isn't theirs to report.
  storage.set('userId', 2)
  networkReturns.value++
  await settled()
  storage.set('userId', 1)
  asked.length = 0
  office = section => (section === 52 ? { code: 600, msg: '培训已结束', data: null } : { code: 0, msg: '', data: null })
  networkReturns.value++
  await settled()
  expect([asked, waiting(), toastState.text]).toEqual([[51, 52], [], '培训已结束'])
})
