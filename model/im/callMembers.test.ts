import { expect, test } from 'vitest'
import {
  CallAddParticipantNotification,
  CallAnswerMessageContent,
  CallByeMessageContent,
  CallModifyMessageContent,
  CallStartMessageContent,
} from './callContents'
import type { MessageContent } from './content'
import { ringing } from './callLimits'
import { asked, type Calls, follow, inside, isOver } from './callMembers'

const group = { type: 1, target: 'g', line: 0 }
const contents = {
  start: CallStartMessageContent,
  answer: CallAnswerMessageContent,
  bye: CallByeMessageContent,
  add: CallAddParticipantNotification,
  voice: CallModifyMessageContent,
}
type Step = [who: string, what: keyof typeof contents, fields?: object, at?: number]

const play = (steps: Step[], calls: Calls = new Map(), conversation = group) => {
  steps.forEach(([from, what, fields, at], index) => {
    const content = Object.assign(new contents[what]() as MessageContent, { callId: 'c' }, fields).encode()
    follow(calls, { uid: String(index + 1), from, conversation, content, time: at ?? index })
  })
  return calls
}
const ask = (...targetIds: string[]): Step => ['a', 'start', { targetIds }]

test.each<[what: string, steps: Step[], now: number, people: string, over: boolean]>([
  ['rings', [ask('b', 'c')], 10, 'a|b c', false],
  ['rings no longer', [ask('b', 'c')], ringing + 10, 'a|', true],
  ['answered by one, refused by the other', [ask('b', 'c'), ['c', 'answer'], ['b', 'bye']], 10, 'a c|', false],
  ['refused', [ask('b'), ['b', 'bye']], 10, 'a|', true],
  [
    'the caller leaves, the others go on',
    [ask('b', 'c'), ['b', 'answer'], ['c', 'answer'], ['a', 'bye']],
    10,
    'b c|',
    false,
  ],
  ['a stranger listens in', [ask('b'), ['x', 'answer'], ['x', 'add', { participants: ['y'] }]], 10, 'a|b', false],
  ['answered too late', [ask('b'), ['b', 'answer', {}, ringing + 1]], ringing + 2, 'a|', true],
  ['back after leaving', [ask('b', 'c'), ['b', 'answer'], ['b', 'bye'], ['b', 'answer']], 10, 'a|c', false],
  [
    'more are added, at most nine',
    [ask('b'), ['b', 'answer'], ['b', 'add', { participants: [...'cdefghijkl'] }]],
    10,
    'a b|c d e f g h i',
    false,
  ],
  [
    'heard of it when added',
    [
      [
        'b',
        'add',
        {
          initiator: 'a',
          participants: ['c'],
          existParticipants: [
            { userId: 'a', state: 4 },
            { userId: 'd', state: 1 },
          ],
        },
      ],
    ],
    10,
    'b a|c',
    false,
  ],
])('a call: %s', (_, steps, now, people, over) => {
  const call = play(steps).get('c')!
  expect(`${inside(call).join(' ')}|${asked(call, now).join(' ')}`).toBe(people)
  expect(isOver(call, now)).toBe(over)
})

test('what comes twice counts once, and what nobody can read not at all', () => {
  const steps: Step[] = [ask('b', 'c'), ['b', 'answer'], ['b', 'bye']]
  const calls = play(steps)
  play(steps.slice(0, 2), calls)
  expect(inside(calls.get('c')!)).toEqual(['a'])
  const nobody = { type: 406, content: 'd', binaryContent: btoa('{"participants":["b"],"existParticipants":[null]}') }
  for (const content of [
    { type: 402, content: 'c', binaryContent: '%' },
    { type: 400 },
    { type: 499, content: 'c' },
    nobody,
  ])
    expect(follow(calls, { uid: '9', from: 'a', conversation: group, content, time: 9 })).toBeUndefined()
  const elsewhere = new CallByeMessageContent()
  elsewhere.callId = 'c'
  expect(
    follow(calls, {
      uid: '9',
      from: 'a',
      conversation: { ...group, target: 'other' },
      content: elsewhere.encode(),
      time: 9,
    }),
  ).toBeUndefined()
})

test('two talk the same way, in a group each as they like', () => {
  const steps: Step[] = [ask('b'), ['b', 'answer', { audioOnly: true }]]
  expect(play(steps, new Map(), { type: 0, target: 'b', line: 0 }).get('c')!.audioOnly).toBe(true)
  expect(play(steps).get('c')!.audioOnly).toBe(false)
})
