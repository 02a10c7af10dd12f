/*
 * Forwards a rich notification card in normal mode and checks that it arrives as plain text, with
 * title, description, data row and link each on a line of its own.
 */
import { expect, test, vi } from 'vitest'
import { Conversation, Message, RichNotificationMessageContent } from '~/model/im'
import { devices, openPhone } from '~/tests/storePhone'
import qln from '../client'
import { ForwardType, forwardMessage } from './sending'

// Pages need a browser.
vi.mock('~/app/frame/pages', () => ({ relaunch: vi.fn(), switchTab: vi.fn() }))
openPhone()

test('an old card goes on as the words of who forwards it, with all that stood there', async () => {
  const chat = new Conversation(0, devices.account('13800000004').imId, 0)
  const card = Object.assign(new RichNotificationMessageContent(), {
    title: '设备保养',
    desc: '请于周五前确认',
    datas: [{ key: '地点', value: '二层' }],
    exUrl: 'https://a.example/7',
  })
  forwardMessage(ForwardType.NORMAL, [chat], [new Message(chat, card)])
  // The check is repeated until it holds, since the text need not be the conversation's last
  // message yet when forwardMessage returns.
  await vi.waitFor(() =>
    expect(qln.getConversationInfo(chat)?.lastMessage?.messageContent).toMatchObject({
      type: 1,
      content: '设备保养\n请于周五前确认\n地点：二层\nhttps://a.example/7',
    }),
  )
})
