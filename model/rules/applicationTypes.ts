/** Every `applicationType`; `applications` describes them. */

export const leave = 11
export const trip = 12
export const outing = 13
export const overtime = 14
export const meetingRoom = 21
/** Goods from the warehouse. */
export const requisition = 22
export const repair = 23
export const signedDocument = 24
export const car = 25
export const seal = 26
/** Goods that no warehouse counts. */
export const supplies = 28
export const carAccess = 29
export const reimbursement = 31
export const expense = 32
export const payment = 33
export const contract = 34
export const purchase = 35
export const eventBudget = 36
export const entry = 41
export const regular = 42
export const transfer = 43
export const departure = 44
export const recruitment = 45
export const performance = 46
export const reclock = 51

/** Somebody works elsewhere. */
export const away = [trip, outing]
export const absences = [leave, ...away]
/** Statistics count these as one, in this order; overtime has its own. */
export const countedAsLeave = [leave, reclock, trip, outing]
export const touchingDays = [...countedAsLeave, overtime]
