/** `clockType` of rules and punches; `ruleTypes` describes those that a company can choose. */

export const fixedHours = 1
export const outOfOffice = 2
export const byShifts = 3
export const freeHours = 4

/** `dateType` of a day, for its overtime. */
export const workday = 1
export const restDay = 2
export const publicHoliday = 3
export type DateType = typeof workday | typeof restDay | typeof publicHoliday

/** `calculationType`: what overtime is measured by; `overtimeWays` describes them. */
export const byApproval = 1
export const byPunches = 2
/** Punches, as far as an application covers them. */
export const byApprovedPunches = 3
