import type { ClockRecord } from '~/model/records/attendance'
import { punched, scopes } from '~/model/rules/attendance/attendanceCodes'

const labels = ['', '打卡正常', '外勤', '上班迟到', '下班早退', '打卡地点异常', '未打卡']

/** What a punch came to, in the words of the clock. */
export const resultOf = (
  { result, outScopeResult, inScopeResult }: Pick<ClockRecord, 'result' | 'outScopeResult' | 'inScopeResult'>,
  side: number,
) => {
  const isNormal = Number(result) === punched.normal
  const label = labels[result] ?? ''
  const is = (scope: number) => [outScopeResult, inScopeResult].some(found => Number(found) === scope)
  if (is(scopes.abnormal)) return { isGood: false, text: isNormal ? '范围外打卡' : `范围外 · ${label}` }
  if (is(scopes.fieldWork)) return { isGood: isNormal, text: `外勤 · ${label}` }
  return isNormal
    ? { isGood: true, text: `${side ? '上' : '下'}班打卡成功` }
    : { isGood: false, text: `打卡 · ${label}` }
}

/** Where it was made: nobody needs the address of the office. */
export const placeOf = ({
  result,
  outScopeResult,
  address,
}: Pick<ClockRecord, 'result' | 'outScopeResult' | 'address'>) =>
  ![punched.fieldWork, punched.elsewhere].some(it => it === Number(result)) && Number(outScopeResult) === scopes.inside
    ? '公司范围内打卡'
    : address
