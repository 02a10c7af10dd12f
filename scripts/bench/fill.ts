import { setTimeout as sleep } from 'node:timers/promises'
import { flagOf } from '~/model/im/constants'
import type { UserId } from '~/model/records/ids'
import { openOffice } from '~/server/core/office'
import { chatIdOf, groupChatId } from '~/server/im/messages/chatIds'
import { openMessageStore } from '~/server/im/messages/messageStore'

export interface Login {
  id: string
  token: string
}

const open = (data: string) =>
  openOffice({ port: 0, data, timeZone: 'Asia/Shanghai', demo: true, demoPassword: '', secret: '' })
type Office = ReturnType<typeof open>

const addGroup = ({ im }: Office, target: string, name: string, members: string[]) => {
  const now = Date.now()
  im.groupStore.enter(target, members, '')
  im.enter(members, `g ${target}`)
  im.groupStore.save({
    target,
    name,
    portrait: '',
    owner: members[0],
    type: 1,
    memberCount: 0,
    extra: '',
    mute: 0,
    joinType: 2,
    privateChat: 0,
    searchable: 0,
    updateDt: now,
    memberUpdateDt: now,
  })
}

/** A company of its own within the office: so many people who may log in, a group chat, and readers with a list of notices each. */
export const fill = async (data: string, size: number, members: number, notices: number) => {
  const office = open(data)
  const { staff } = office
  const filled = office.atomic(() => {
    const organization = staff.organizations.add({ name: '满载公司', parentId: null })
    const people = Array.from({ length: size }, (_, at) => {
      const account = staff.addAccount({ mobile: String(15_000_000_000 + at), name: `员工${at}`, isRealName: 1 })
      staff.memberships.add({
        userId: account.id,
        organizationId: organization.id,
        departmentId: null,
        roles: [],
        employeeType: 1,
        status: 1,
        joined: 0,
      })
      return account
    })
    const readers = people.slice(0, 100).map(({ id }) => id)
    for (let at = 0; at < notices; at++)
      office.notices.send(readers, {
        typeCode: 'NOTICE',
        name: `第 ${at} 号设备需要检查`,
        asks: false,
        organizationId: organization.id,
        params: { createTime: at },
      })
    const groupId = 'bench'
    addGroup(
      office,
      groupId,
      '全体演职人员',
      people.slice(200, 200 + members).map(({ imId }) => imId),
    )
    return {
      logins: people.map(({ id, imId }): Login => ({ id: imId, token: office.im.tokens.issue(id, imId, 2) })),
      sessions: readers.map(userId =>
        office.sessions.open({ userId, organizationId: organization.id, deviceToken: null, clientId: null }),
      ),
      list: `/api/v1/message/notice/list?typeCode=NOTICE&organizationId=${organization.id}&pageNumber=1&pageSize=10`,
      groupId,
    }
  })
  // Phones are told of their notices a moment later.
  await sleep(500)
  office.store.close()
  return filled
}

/** A group of colleagues of somebody of the demo, who join the office for it. */
const addCrowd = (office: Office, reader: { id: UserId; imId: string }, size: number) => {
  const { staff, im } = office
  const [{ id: organizationId }] = staff.organizationsOf(reader.id)
  const people = Array.from({ length: size }, (_, at) => {
    const account = staff.addAccount({ mobile: String(15_000_000_000 + at), name: `员工${at}`, isRealName: 1 })
    const works = { departmentId: null, roles: [], employeeType: 1, status: 1, joined: 0 }
    staff.memberships.add({ userId: account.id, organizationId, ...works })
    return account
  })
  addGroup(
    office,
    'crowd',
    '全体同事',
    [reader, ...people].map(({ imId }) => imId),
  )
  return people.map(({ id, imId }): Login => ({ id: imId, token: im.tokens.issue(id, imId, 2) }))
}

/** Two people of the demo with many groups, and a long chat of their own that is the newest; a third is in some of the groups. */
export const fillChats = (data: string, conversations: number, messages: number, groupsOfNewcomer = 200) => {
  const office = open(data)
  const [writer, reader, newcomer] = ['13900000012', '13900000013', '13900000014'].map(mobile =>
    office.staff.accounts.first({ mobile })!,
  )
  const messageStore = openMessageStore(office.store)
  const say = (chatId: string, text: string) => {
    const uid = messageStore.nextUid()
    messageStore.write({
      uid,
      chatId,
      sender: writer.imId,
      time: messageStore.timeOf(uid),
      content: { type: 1, searchableContent: text },
      flag: flagOf(1),
    })
  }
  const crowd = office.atomic(() => {
    for (let at = 1; at <= conversations; at++) {
      addGroup(
        office,
        `bench${at}`,
        `项目群 ${at}`,
        [writer, reader, ...(at > conversations - groupsOfNewcomer ? [newcomer] : [])].map(({ imId }) => imId),
      )
      say(groupChatId(`bench${at}`), `第 ${at} 个群的消息`)
    }
    const crowd = addCrowd(office, reader, 500)
    say(groupChatId('crowd'), '大家新年好')
    const chatId = chatIdOf(writer.imId, { type: 0, target: reader.imId, line: 0 })
    messageStore.enter([writer.imId, reader.imId], chatId)
    for (let at = 0; at < messages; at++) say(chatId, `${at} 号设备已检查，${'数据正常。'.repeat(at % 9)}`)
    return crowd
  })
  office.store.close()
  return { writer, reader, newcomer, conversations, messages, crowd }
}
