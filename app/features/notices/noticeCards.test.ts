/*
 * Checks what cardOf makes of notices: which rows, title, task and target a card has, and how
 * these change once the matter is settled. The tests build a record with `notice`, whose params
 * travel as JSON text as they do in a real record, and hand it to cardOf either with the params
 * read back by readParams or with the plain object. The last test also sets the shared office
 * clock and puts it back.
 */
import { expect, test } from 'vitest'
import type { NoticeRecord } from '~/model/records/notices'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { officeTime } from '~/app/common/officeTime'
import { cardOf, type Params, readParams } from './noticeCards'

/**
 * Gives a full record with neutral values; `more` is spread last and so overrides them. ifInvite 0
 * keeps invitations on their plain card.
 */
const notice = (typeCode: string, params: Params, more: Partial<NoticeRecord> = {}): NoticeRecord => ({
  id: 1,
  linkId: 2,
  typeCode,
  name: '甲',
  createTime: '2027-01-04 08:00:00',
  paramsJSON: JSON.stringify(params),
  approvalType: null,
  targetType: null,
  operateType: null,
  ifInvite: 0,
  ifUrging: 0,
  projectId: 1,
  organizationId: 1,
  ...more,
})

// Statuses 0 and 3 still wait, 1 and 2 are decided, and 4 is neither. While it waits, the notice
// keeps its own name and no title is expected.
test('an application is answered where it may be, and a document on its own page; it waits only as long as it does', () => {
  for (const [approvalType, params, more, offers] of [
    [12, { personType: 1, status: 0 }, {}, { action: 'answer' }],
    [12, { personType: 2, status: 1 }, {}, { details: '查看详情' }],
    [12, { personType: 1, status: 0 }, { ifUrging: 1 }, {}],
    [18, { personType: 1, status: 3 }, {}, { task: ['前往确认', false] }],
    [12, { personType: 1, status: 1 }, {}, { title: '甲的出差', action: 'answer' }],
    [12, { personType: 1, status: 4 }, {}, { title: '甲的出差', action: 'answer' }],
    [18, { personType: 1, status: 2 }, {}, { title: '甲的出差', task: ['已确认', true] }],
    [18, { personType: 1, status: 4 }, {}, { title: '甲的出差' }],
  ] as const) {
    const given = notice('APPROVAL', params, { approvalType, name: '甲的出差等待您的审批', ...more })
    // The rows are set apart because their wording belongs to noticeLinesOf; here their number is
    // enough.
    const { rows, ...rest } = cardOf(given, readParams(given))
    expect(rows).toHaveLength(3)
    // The round trip through JSON drops keys that are undefined, so a waiting application compares
    // as { action: 'answer' } alone. The message names the failing case, since all cases share one
    // test.
    expect(JSON.parse(JSON.stringify(rest)), `${approvalType} ${JSON.stringify(params)}`).toEqual(offers)
  }
})

test('a fault leads to its list, and says when it is mended', () => {
  const card = (params: Params) =>
    cardOf(notice('NOTICE', params, { approvalType: noticeTypes.fault, name: '泵房的故障等待您的处理' }), params)
  // `to` builds a pair even without a query, so the undefined second place belongs to the expected
  // value.
  const opens = ['/subpkg1/pages/inspection/malfunctionrRepair/index', undefined]
  expect(card({})).toMatchObject({ details: '查看详情', opens })
  expect(card({ state: '已维修' })).toMatchObject({ title: '泵房的故障', task: ['已维修', true], opens })
})

// Album and share are read independently: isAlbum sets `foot`, isShare sets `tab`, and tab 2
// stands when nothing was shared.
test('what became of a shared album leads to the albums', () => {
  const opened = [{ isAlbum: true }, { isAlbum: false }, { isShare: true }].map(params => {
    const { opens } = cardOf(notice('NOTICE', params, { approvalType: noticeTypes.space }), params)
    return opens?.[1]
  })
  expect(opened).toMatchObject([{ foot: 1 }, { foot: 0, tab: 2 }, { foot: 0, tab: 4 }])
})

test('an offer leads to the company until it is answered', () => {
  const card = (params: Params) =>
    cardOf(notice('NOTICE', { isOffer: true }, { name: '甲已同意您入职，提交加入申请后生效' }), {
      isOffer: true,
      ...params,
    })
  expect(card({})).toMatchObject({ details: '申请加入' })
  // The settled title ends before the comma, and the call to apply gives way to a finished task.
  expect(card({ state: '已加入' })).toEqual({ rows: [], title: '甲已同意您入职', task: ['已加入', true] })
})

// It is `state` in the params that settles the card; the name of the notice stays the same in both
// cases.
test('the card of a project no longer waits for somebody who has decided', () => {
  const card = (params: Params) =>
    cardOf(notice('PROJECTAPPROVAL', params, { targetType: 1, name: '巡演等待您的审批' }), params)
  expect(card({ name: '巡演' })).toMatchObject({ details: '查看详情' })
  expect(card({ name: '巡演', state: '审批通过' })).toMatchObject({ title: '巡演', task: ['审批通过', true] })
})

// An urgency of 0 must read as its word and not as missing, while an archive without a file count
// or further facts shows "-". A contract with targetType 4 has no rows.
test('what waits in a project is told in three lines, with codes in words', () => {
  // Months count from 0, so this is 4 January at nine o'clock on the phone's own clock.
  const day = new Date(2027, 0, 4, 9).getTime()
  for (const [typeCode, params, more, lines] of [
    [
      'RISKAPPROVAL',
      { ifAssign: 1, ifApproval: 0, name: '异响', assignUserName: '乙', pmUrgencyLevel: 0 },
      {},
      ['异响', '乙', '特急'],
    ],
    [
      'FINANCIALAPPROVAL',
      { name: '预算', changeUserName: '乙', changeCreateTime: day },
      { targetType: 2 },
      ['预算', '乙', '2027-01-04'],
    ],
    [
      'ARCHIVESAPPROVAL',
      { creatorUserName: '乙', attachmentCount: 0 },
      { targetType: 1, operateType: 1 },
      ['乙', '-', '-'],
    ],
    ['CONTRACTAPPROVAL', { name: '合同' }, { targetType: 4 }, []],
  ] as const) {
    const given = notice(typeCode, params, more)
    expect(
      cardOf(given, readParams(given)).rows?.map(([, value]) => value),
      typeCode,
    ).toEqual(lines)
  }
})

test('an invitation bears the time of the office on a phone that lives in another zone', () => {
  const startTime = new Date(2027, 0, 4, 9).getTime()
  const invited = notice('MEETINGINVITATION', { meetingName: '周会', startTime })
  // The second number is the office's offset from UTC in minutes: the phone's own offset plus the
  // hours ahead. On a phone at UTC+8, hear(2) gives 120 + 480 = 600.
  const hear = (hoursAhead: number) =>
    officeTime.hear(`${startTime} ${hoursAhead * 60 - new Date(startTime).getTimezoneOffset()}`, startTime, startTime)
  hear(2)
  // Nine o'clock on the phone is eleven in an office two hours ahead.
  expect(cardOf(invited, readParams(invited)).rows).toContainEqual(['开始时间', '1月4日 周一 11:00'])
  // Puts the office back into the phone's zone, because officeTime is shared by whatever runs
  // after this.
  hear(0)
})
