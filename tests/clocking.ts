import { formatDate } from '~/model/rules/dates'
import { listOfParams, ruleTemplate } from '~/model/rules/attendance/clockRuleSettings'

/** The third Tuesday of a month without public holidays, not long ago. */
export const workday = () => {
  const now = new Date()
  const month = [10, 6, 2].find(month => month < now.getMonth()) ?? -2
  const day = new Date(now.getFullYear(), month, 15)
  day.setDate(15 + ((9 - day.getDay()) % 7))
  return formatDate(day)
}

/** Where everybody clocks. */
export const inside = { lat: 31.2345, lon: 121.4823, address: '海澜大剧院' }

export const interval = (
  clockInTime: string,
  clockOutTime: string,
  inWindow: [string, string],
  outWindow: [string, string],
  nextDay = 0,
) => ({
  clockInTime,
  clockOutTime,
  clockInLimitStart: inWindow[0],
  clockInLimitEnd: inWindow[1],
  clockOutLimitStart: outWindow[0],
  clockOutLimitEnd: outWindow[1],
  clockOutLimitStartNextDay: nextDay,
  clockOutLimitEndNextDay: nextDay,
})
export const shifts = {
  day: { name: '早班', clockShiftTimeIntervals: [interval('08:00', '16:00', ['06:00', '12:00'], ['12:01', '20:00'])] },
  night: {
    name: '夜班',
    clockShiftTimeIntervals: [interval('22:00', '06:00', ['21:00', '23:30'], ['05:00', '10:00'], 1)],
  },
  midnight: {
    name: '零点班',
    clockShiftTimeIntervals: [interval('00:00', '08:00', ['23:00', '02:00'], ['06:00', '10:00'])],
  },
}

/** A rule as the editor sends it: Monday to Friday from nine to six, unless `more` says otherwise. */
export const clockRule = (
  name: string,
  ruleMembers: { objectType: number; objectId: number }[],
  more: object = {},
  params: Record<string, string> = {},
) => {
  const { overtimes, ruleCommutingParams, ...template } = ruleTemplate()
  return {
    ...template,
    name,
    ruleMembers,
    ruleCommutingParams: ruleCommutingParams.map(param => ({ ...param, value: params[param.code] ?? param.value })),
    clockPositions: [{ name: '海澜大剧院', address: '', lat: inside.lat, lon: inside.lon, rangeLimit: 300 }],
    clockShifts: [
      {
        week: '1,2,3,4,5',
        isWorkday: 1,
        clockShiftTimeIntervals: [interval('09:00', '18:00', ['04:00', '17:59'], ['09:01', '23:59'])],
      },
    ],
    overtimes: overtimes.map(it => ({ ...it, overtimeParams: listOfParams(it.overtimeParams) })),
    ...more,
  }
}
