import { afterAll, beforeAll } from 'vitest'
import { applicationApi, meetingApi } from '~/model/api'
import type { BookingDetail, MeetingRoom } from '~/model/records/meetings'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { meetingRoom } from '~/model/rules/applicationTypes'
import { paramsOf } from '~/model/rules/templateFields'
import { openTestOffice } from './office'

export const [boss, head, tech, brand, other] = [
  '13800000001',
  '13800000002',
  '13800000003',
  '13800000004',
  '13900000022',
]
export const day = '2031-03-05'

/** An office with the demo's rooms, for which people ask. */
export const bookingOffice = () => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  beforeAll(async () => {
    office = await openTestOffice({ scenes: ['meetings'] })
  })
  afterAll(() => office.close())
  const id = (mobile: string) => office.account(mobile).id
  const room = async (name: string) =>
    ((await office.ask(boss, () => meetingApi.getmeetList())).data as MeetingRoom[]).find(room => room.name === name)!

  return {
    office: () => office,
    id,
    room,
    async apply(who: string, time: string, more: object = {}, place = '剧本讨论室') {
      const { id: meetingRoomId, name } = await room(place)
      const params = paramsOf(fieldsOf(kindOf(meetingRoom)!), {
        meetingRoom: name,
        scheduleDate: day,
        scheduleTime: time,
        pepoleCount: '4',
        ...more,
      })
      return office.ask(who, () =>
        applicationApi.submit({
          applicationType: meetingRoom,
          params,
          auditUser: [{ id: id(boss) }],
          meetingRoomId,
        }),
      )
    },
    async decide(who: string, how = 'pass') {
      const { data } = await office.ask(boss, () =>
        applicationApi.audit({ result: '0,3', applicationType: meetingRoom, pageSize: 500 }),
      )
      const waiting = data.records as { id: number; userId: number }[]
      return office.as(boss)('PUT', `audit/${how}`, {
        applicationId: waiting.findLast(({ userId }) => userId === id(who))!.id,
      })
    },
    async mine(who: string) {
      const records = (await office.ask(who, () => meetingApi.queryschedule({ pageSize: 50 }))).data
        .records as BookingDetail[]
      return records.filter(({ meetingStartTime }) => meetingStartTime.startsWith(day))
    },
  }
}
