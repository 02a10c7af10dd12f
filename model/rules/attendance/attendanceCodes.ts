/** What became of a punch; `attendanceResults` says them in this order. */
export const punched = {
  normal: 1,
  fieldWork: 2,
  late: 3,
  early: 4,
  elsewhere: 5,
  missing: 6,
  notNeeded: 7,
} as const

/** Where a punch was made; outside all places it is one of the first two, as the rule says. */
export const scopes = { abnormal: 1, fieldWork: 2, inside: 3 } as const

/** `isNormal` of a day. */
export const dayStates = { wrong: 0, normal: 1, unsettled: 2 } as const

/** What went wrong on a day, in its `detail`. */
export const dayFaults = { late: 2, early: 3, missing: 4, absent: 5, other: 6 } as const
