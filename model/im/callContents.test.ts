import { expect, test } from 'vitest'
import { again, names, readAsMe, record } from '~/tests/messageContents'
import { Conversation, Message } from '.'
import * as calls from './callContents'

readAsMe()

test('each call message says yes in its own way', () => {
  const start = Object.assign(new calls.CallStartMessageContent(), {
    callId: 'c',
    connectTime: 5,
    audioOnly: true,
    targetIds: ['x', 'y'],
  })
  expect(record(start)).toBe('{"c":5,"s":0,"a":1,"ts":["x","y"],"t":"x"}')
  expect(start.encode().pushData).toBe('{"callId":"c","audioOnly":true,"participants":["x","y"]}')
  expect(again(start)).toMatchObject({ callId: 'c', connectTime: 5, audioOnly: true, targetIds: ['x', 'y'], status: 0 })

  const command = new calls.ConferenceCommandMessageContent('c', 2, '77', false)
  expect(record(command)).toBe('{"t":2,"u":"77"}')
  expect(again(command)).toMatchObject({ conferenceId: 'c', targetUserId: '77', boolValue: false })

  expect(record(new calls.MultiCallOngoingMessageContent('c', 'x', true, ['y']))).toBe(
    '{"initiator":"x","audioOnly":true,"targets":["y"]}',
  )
  expect(again(new calls.ConferenceInviteMessageContent('c', 'x', '例会', '', 9, true, false))).toMatchObject({
    host: 'x',
    startTime: 9,
    audioOnly: true,
    audience: false,
  })
})

test('answers and hang-ups keep all digits of the invitation', () => {
  const uid = 9007199254740993n
  const yes = Object.assign(new calls.CallAnswerMessageContent(), { audioOnly: true, inviteMessageUid: uid })
  expect([record(yes), yes.encode().extra]).toEqual(['1', '{"u":9007199254740993}'])
  expect(again(yes)).toMatchObject({ audioOnly: true, inviteMessageUid: uid })
  const bye = Object.assign(new calls.CallByeMessageContent(), { reason: 3 })
  expect(bye.encode().pushData).toBe('{"r":3}')
  expect(again(Object.assign(bye, { inviteMsgUid: uid }))).toMatchObject({ reason: 3, inviteMsgUid: uid })
})

test('who was added to a call', () => {
  const added = Object.assign(new calls.CallAddParticipantNotification(), {
    callId: 'c',
    initiator: 'x',
    participants: ['y', 'me'],
  })
  expect(added.encode().pushData).toBe(
    '{"callId":"c","audioOnly":false,"participants":["y","me"],"existParticipants":[]}',
  )
  const read = (from: string) =>
    again<typeof added>(added, from).digest(Object.assign(new Message(new Conversation(1, 'g')), { from }), names)
  expect([read('x'), read('z'), read('me')]).toEqual(['群x', '群z', '您'].map(name => `${name}邀请 群y 您 加入了通话`))
})
