/** What has become of something that one person files and others decide. */

export const pending = 0
export const passed = 1
export const rejected = 2
/** Taken back by who filed it, or by the office. */
export const withdrawn = 3
export const ended = 4

/** `result` of a step whose person may act now; else it is as above. */
export const inTurn = 3

export type Answer = typeof passed | typeof rejected
