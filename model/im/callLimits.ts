/** A call rings so long. */
export const ringing = 60_000
/** Every phone sends to every other one. */
export const mostInCall = 9
