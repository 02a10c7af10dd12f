/*
 * Asks again and again through `watch` with one fake device, whose `watched` map carries over from
 * round to round, and checks how many people that map holds afterwards.
 */
import { expect, test } from 'vitest'
import type { Device } from '../phones/connectedPhones'
import { openPeopleRequests } from './peopleRequests'

test('a phone watches whom there is, a thousand at most: those that it asked for last', () => {
  const { watch } = openPeopleRequests({
    people: { isColleague: () => true, isActive: (id: string) => id.startsWith('u') },
    groups: { members: () => new Map() },
    messageStore: {},
    devices: { state: (userId: string) => ({ userId }) },
  } as unknown as Parameters<typeof openPeopleRequests>[0])
  const device = { person: 'u0', watched: new Map<string, number>() } as Device
  const ask = (name: string, round: number, seconds = 60) => {
    // No two rounds of a name overlap: round 0 asks for 0 to 599, round 8 for 4800 to 5399.
    const users = Array.from({ length: 600 }, (_, at) => `${name}${round * 600 + at}`)
    return watch({ users, groups: [], seconds }, device).states.length
  }
  for (let round = 0; round < 9; round++) expect(ask('invented ', round)).toBe(0)
  expect(device.watched.size).toBe(0)
  for (let round = 0; round < 9; round++) expect(ask('u', round)).toBe(600)
  expect(device.watched.size).toBe(1000)
  expect(['u0', 'u5399'].map(id => device.watched.has(id))).toEqual([false, true])
  ask('u', 8, 0)
  // Zero seconds for the 600 people of the last round: 1000 less 600 leaves 400.
  expect(device.watched.size).toBe(400)
})
