import { expect, test, vi } from 'vitest'
import { EventType } from '~/model/im'
import { answers, callbacksOf, events, named, qln, tell, useClients } from '~/tests/imClient'

useClients()

test('a rejected user is disconnected; for a second nothing comes through, then everything in its order', async () => {
  tell('onConnectionStatusChange', -3)
  expect(named('disconnect')).toEqual([])
  answers.connect = 0
  answers.getMyFriendList = JSON.stringify(Array.from({ length: 1000 }, (_, at) => `f${at}`))
  qln.connect('me', 'token')
  tell('onConnectionStatusChange', 1)
  vi.advanceTimersByTime(3500)
  qln.recallMessage(5n, () => events.push(['recalled']))
  tell('onConnectionStatusChange', -3)
  expect(named('disconnect')).toEqual([['disconnect', false, false]])

  events.length = 0
  tell('onConferenceEvent', 'first')
  vi.advanceTimersByTime(600)
  callbacksOf('recall')[0]()
  vi.advanceTimersByTime(399)
  tell('onConferenceEvent', 'last')
  await Promise.resolve()
  expect(events).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(events).toEqual([
    ['conferenceEvent', 'first'],
    ['recalled'],
    ['recallMsg', 'me', 5n],
    ['conferenceEvent', 'last'],
  ])
})

test('what waits for the end of the second survives one failing reader', async () => {
  const failed: unknown[] = []
  const note = (error: unknown) => void failed.push(error)
  const others = process.listeners('uncaughtException')
  process.removeAllListeners('uncaughtException').on('uncaughtException', note)
  qln.eventEmitter.on(EventType.ConnectToServer, () => {
    throw new Error('reader')
  })
  qln.disconnect()
  tell('onConnectToServer', 'host')
  tell('onConferenceEvent', 'later')
  await vi.advanceTimersByTimeAsync(1000)
  vi.useRealTimers()
  await new Promise(resolve => setTimeout(resolve))
  process.removeListener('uncaughtException', note)
  for (const other of others) process.on('uncaughtException', other)
  expect(failed).toHaveLength(1)
  expect(events.at(-1)).toEqual(['conferenceEvent', 'later'])
})
