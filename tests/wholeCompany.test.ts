import { afterAll, beforeAll, expect, test } from 'vitest'
import { applicationApi, cloudDiskApi, meetingApi, reportApi, userApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import type { UserId } from '~/model/records/ids'
import { fieldsOf, kindOf } from '~/model/rules/applicationForms'
import { trip } from '~/model/rules/applicationTypes'
import { getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { paramsOf } from '~/model/rules/templateFields'
import { openTestOffice } from './office'

const [boss, head] = ['13800000001', '13800000002']
const tomorrow = dayAfter(getFormattedDate())
let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())
const ask = <T>(request: () => T) => office.ask(head, request)

/** What may be done with all whom a picker offers. Sheets of them are tried beside the statistics. */
const ways: [what: string, choose: (all: UserId[]) => Promise<Envelope>][] = [
  [
    'invites them to the department',
    userIds => {
      const { id: departmentId } = office.office.staff.departments.first({ name: '人力资源部' })!
      return ask(() => userApi.joindepartment({ departmentId, userIds }))
    },
  ],
  [
    'invites them to a meeting',
    all => {
      const startTime = Date.parse(tomorrow)
      const meeting = { meetingName: '年会', meetingAddress: '大厅', startTime, endTime: startTime + 3_600_000 }
      return ask(() => meetingApi.addInvitation({ ...meeting, userBaseVos: all.map(id => ({ id })) }))
    },
  ],
  [
    'sends them copies of an application',
    all => {
      const values = { location: '苏州', startDate: `${tomorrow} 09:00:00`, endDate: `${tomorrow} 18:00:00` }
      return ask(() =>
        applicationApi.submit({
          applicationType: trip,
          params: paramsOf(fieldsOf(kindOf(trip)!), { ...values, duration: 9, reason: '巡演' }),
          auditUser: [{ id: office.account(boss).id }],
          copyUser: all.map(id => ({ id })),
        }),
      )
    },
  ],
  [
    'sends them a report',
    async all => {
      const templates = (await ask(() => reportApi.getReportList())).data
      return ask(() =>
        reportApi.reportSumbit({
          reportTemplateId: templates.find(({ reportType }) => reportType === 1)!.id,
          recipientUsers: all.map(id => ({ id })),
          reportParams: ['doneWork', 'nextPlan'].map(code => ({ code, value: '装台', name: code })),
        }),
      )
    },
  ],
  [
    'lets them into a shared space',
    async all => {
      const kind = { diskType: 1, spaceType: 2, partyBuildingType: -1 }
      await ask(() => cloudDiskApi.createShareSpace({ ...kind, name: '年会' }))
      const [space] = (await ask(() => cloudDiskApi.getSpaceList(kind))).data.records
      const members = all.map(userId => ({ userId, memberId: userId }))
      return ask(() => cloudDiskApi.setSpaceMember(space.id, members))
    },
  ],
]
test.each(ways)('who heads one department chooses all of the company, and %s', async (_, choose) => {
  const { staff } = office.office
  const [{ id: organizationId }] = staff.organizationsOf(office.account(head).id)
  expect(await choose(staff.people(organizationId).map(({ userId }) => userId))).toMatchObject({ code: 0 })
})
