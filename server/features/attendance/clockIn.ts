import { attendanceApi } from '~/model/api'
import { attendanceBodies } from '~/model/bodies/attendance'
import { outOfOffice } from '~/model/rules/attendance/clockTypes'
import { closesAt, isExtraSpan, isWork } from '~/model/rules/attendance/requiredWork'
import { dayAfter } from '~/model/rules/dayMinutes'
import { settingOf } from '~/model/rules/attendance/clockRuleSettings'
import { getFormattedDate } from '~/model/rules/dates'
import { scopes } from '~/model/rules/attendance/attendanceCodes'
import { isInArea, scopeOutside } from '~/model/rules/attendance/outsideTheArea'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { always } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import { openFaces } from './faceCheck'
import { addressOf } from './addressOfPosition'
import type { Days } from './workedDays'
import type { Rules } from './storedRules'
import type { Records } from './attendanceRecords'

/** Clocking in and out, at work and elsewhere. */
export const serveClockIn = ({ office, serve }: FeatureContext, rules: Rules, days: Days, { punchRecord }: Records) => {
  const faces = openFaces(office)

  const clockOutside = ({ body, user, here }: Asked<{ lat?: number; lon?: number; address: string }>) => {
    const organizationId = here()
    const now = Date.now()
    const rule = rules.forPerson(user.id, organizationId).outside ?? refuse('您未开通外出打卡，请联系管理员')
    if (Number(settingOf(rule, 'OUT_CLOCK_NEED_APPROVAL')) !== 0 && !days.isAway(user.id, organizationId, now))
      refuse('外出打卡需要提交审批')
    const { lat = null, lon = null, address } = body
    if (lat === null || lon === null) refuse('位置信息获取失败')
    return punchRecord(
      days.add({
        organizationId,
        userId: user.id,
        date: getFormattedDate(),
        time: now,
        side: null,
        spanId: null,
        clockType: outOfOffice,
        scope: scopes.fieldWork,
        ruleId: rule.id,
        lat,
        lon,
        address,
      }),
    )
  }

  serve(attendanceApi, attendanceBodies, {
    clockCheck: always(({ body, user, here }) => {
      const organizationId = here()
      if (body.clockType === outOfOffice) return !!rules.forPerson(user.id, organizationId).outside
      const now = Date.now()
      const [yesterday, today] = [dayAfter(getFormattedDate(), -1), getFormattedDate()].map(
        date => days.of(user.id, organizationId, date)?.duty,
      )
      // On a day of rest they may stand in for somebody, but needn't; who has come goes, too.
      const isDue = () => {
        const place = days.place(user.id, organizationId, now)
        return !!place && !(place.side && isExtraSpan(place.span.id))
      }
      // A night may still be clocked out of, however long that takes.
      return (!!today && !today.isOff) || (isWork(yesterday) && now < closesAt(yesterday)) || isDue()
    }),

    /** Where, when and which way is decided here: the phone only shows it. */
    clockIn: always(asked => {
      const { body, user, here } = asked
      if (body.clockType === outOfOffice) return done('打卡成功', clockOutside(asked))
      const organizationId = here()
      const now = Date.now()
      const place = days.place(user.id, organizationId, now) ?? refuse('未到打卡时间')
      const rule = days.termsOn(user.id, organizationId, place.date) ?? refuse('未到打卡时间')
      const { lat, lon, address } = body
      if (lat === undefined || lon === undefined) return refuse('位置信息获取失败')
      const scope = isInArea(rule, [lon, lat])
        ? scopes.inside
        : (scopeOutside(rule, { isAway: days.isAway(user.id, organizationId, now) }) ?? refuse('未到打卡范围'))
      if (settingOf(rule, 'CLOCK_IN_TAKE_PHOTOS') === '1') faces.check(user.id, body.faceMeasure)
      const punch = days.add({
        organizationId,
        userId: user.id,
        date: place.date,
        time: now,
        side: place.side,
        spanId: Number(place.span.id),
        clockType: rule.clockType,
        scope,
        ruleId: Number(rule.id),
        lat,
        lon,
        address,
      })
      const day = days.of(user.id, organizationId, place.date, { now })
      // Who presses again in the morning still has clocked in at that time.
      const detail = day?.details.find(({ span }) => span.id === place.span.id)
      const standing = detail && (place.side ? detail.in : detail.out).id
      return done('打卡成功', punchRecord(days.punch(standing) ?? punch))
    }),

    faceCheck: ({ user }) => faces.has(user.id),
    // Newcomers do it while they wait to be let in.
    addFaceInfo: {
      anybody: true,
      most: 500_000,
      run({ body, user }) {
        faces.keep(user.id, body.faceMeasure)
        return done('上传成功')
      },
    },
    getlocationToAddress({ query: { lat, lng }, here }) {
      if (lat === undefined || lng === undefined) return refuse('位置信息获取失败')
      const places = rules.of(here()).flatMap(({ clockPositions }) => clockPositions)
      return { showapi_res_body: { formatted_address: addressOf([lng, lat], places) } }
    },
  })
}
