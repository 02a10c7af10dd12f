/*
 * Tells 400 fake phones two frames each, and checks the order in which each hears them and how
 * long the event loop is held meanwhile. Each send burns 0.3 ms, so all 800 take about 240 ms, far
 * more than one turn may spend on telling.
 */
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { Say } from '~/model/im/wire'
import { type Device, openConnectedPhones } from './connectedPhones'

test('what thousands are told leaves room for others, and each phone hears it in order', async () => {
  // Without friends presence tells nobody, so `heard` holds nothing but the frames said here.
  const phones = openConnectedPhones(() => [])
  const heard = new Map<string, string[]>()
  const connect = (person: string) => {
    const own: string[] = []
    heard.set(person, own)
    const send = (text: Buffer | string) => {
      // As much as a long frame takes.
      for (const end = performance.now() + 0.3; performance.now() < end;);
      own.push(JSON.parse(String(text)).groupId)
    }
    const device = {
      person,
      platform: 2,
      watched: new Map(),
      line: { cork() {}, uncork() {} },
      socket: { readyState: 1, bufferedAmount: 0, send, close() {} },
    } as unknown as Device
    phones.add(device)
    return device
  }
  const people = Array.from({ length: 400 }, (_, at) => `person ${at}`)
  const devices = people.map(connect)
  const say = (groupId: string): Say => ({ say: 'members', groupId, members: [] })

  // This only queues: the telling starts with `setImmediate`, after the answer below has gone out.
  for (const text of ['first', 'second']) phones.tellEach(people, say(text))
  // An answer waits for nobody else, but for what its own phone was told before.
  phones.tell(devices[399], say('answer'))
  expect(heard.get('person 399')).toEqual(['first', 'second', 'answer'])

  const turns: number[] = []
  for (let begun = performance.now(); [...heard.values()].some(({ length }) => length < 2); begun = performance.now()) {
    await setImmediate()
    turns.push(performance.now() - begun)
  }
  // Some 240 ms of sending in shares of 10 ms make about 24 turns.
  expect(turns.length).toBeGreaterThan(10)
  // The median, so that a few slow turns on a busy machine don't fail it.
  expect(turns.sort((one, other) => one - other)[Math.floor(turns.length / 2)]).toBeLessThan(50)
  for (const person of people.slice(0, -1)) expect(heard.get(person)).toEqual(['first', 'second'])
})
