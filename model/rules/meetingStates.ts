/** `status` of a meeting room. */
export const roomStates = { open: 0, closed: 1 } as const

/** `status` of an invitation. */
export const invitationStates = { revoked: 0, valid: 1 } as const
/** What somebody invited has said to it. */
export const [unanswered, agreed, declined] = [0, 1, 2]
