/** `applicationType` of those that days, punches and statistics ask for; `applications` describes all. */

export const leave = 11
export const trip = 12
export const outing = 13
export const overtime = 14
export const reclock = 51

/** Somebody works elsewhere. */
export const away = [trip, outing]
export const absences = [leave, ...away]
/** Statistics count these as one, in this order; overtime has its own. */
export const countedAsLeave = [leave, reclock, trip, outing]
export const touchingDays = [...countedAsLeave, overtime]
