import { touchingDays } from './applicationTypes'
import type { Param } from './templateFields'

/** Somebody is away by it, or works longer: taken back, it ends, and what has gone by stays. */
export const isUnderWay = (
  { applicationType, params, endedAt }: { applicationType: number; params: Param[]; endedAt?: number },
  now: number,
) => {
  const [from, to] = ['startDate', 'endDate'].map(code => Number(params.find(param => param.code === code)?.value))
  return touchingDays.includes(applicationType) && !endedAt && from < now && now < to
}
