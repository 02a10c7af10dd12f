import { setTimeout as sleep } from 'node:timers/promises'
import { openOffice } from '~/server/core/office'

export interface Login {
  id: string
  token: string
}

/** A company of its own within the office: so many people who may log in, a group chat, and a list of notices. */
export const fill = async (data: string, size: number, members: number, notices: number) => {
  const office = openOffice({ port: 0, data, timeZone: 'Asia/Shanghai', demo: true, demoPassword: '', secret: '' })
  const { staff } = office
  const filled = office.atomic(() => {
    const organization = staff.organizations.add({ name: '满载公司', parentId: null })
    const people = Array.from({ length: size }, (_, at) => {
      const account = staff.addAccount({ mobile: String(15_000_000_000 + at), name: `员工${at}`, isRealName: 1 })
      staff.memberships.add({ userId: account.id, organizationId: organization.id, departmentId: null, roles: [], employeeType: 1, status: 1, joined: 0 })
      return account
    })
    const [{ id: userId }] = people
    for (let at = 0; at < notices; at++)
      office.notices.send([userId], { typeCode: 'NOTICE', name: `第 ${at} 号设备需要检查`, organizationId: organization.id, params: { createTime: at } })
    const now = Date.now()
    const group = { target: 'bench', name: '全体演职人员', portrait: '', owner: people[200].imId, type: 1, memberCount: 0, extra: '', mute: 0, joinType: 2, privateChat: 0, searchable: 0, updateDt: now, memberUpdateDt: now }
    for (const { imId } of people.slice(200, 200 + members)) {
      office.im.groups.put(group.target, imId)
      office.im.enter(imId, `g ${group.target}`)
    }
    office.im.groups.save(group)
    return {
      logins: people.map(({ id, imId }): Login => ({ id: imId, token: office.im.tokens.issue(id, imId, 2) })),
      session: office.sessions.open({ userId, organizationId: organization.id, deviceToken: null, clientId: null }),
      list: `/api/v1/message/notice/list?typeCode=NOTICE&organizationId=${organization.id}&pageNumber=1&pageSize=10`,
      groupId: group.target,
    }
  })
  // Phones are told of their notices a moment later.
  await sleep(500)
  office.store.close()
  return filled
}
