import { whoMay } from '~/model/rules/staffRoles'

/** Thrown to answer a request with a text that the user reads; whatever the request wrote is undone. */
export class Refusal extends Error {
  constructor(
    text: string,
    /** One that the app has no text of its own for, so that the page shows ours. */
    readonly code = 1000,
    readonly data: unknown = null,
  ) {
    super(text)
  }
}

export const codes = {
  ended: 10013,
  left: 10014,
  disabled: 70027,
  noRight: 403,
  notFound: 404,
  duplicate: 409,
  /** What waits on a phone goes on waiting. */ noRoom: 507,
  /** By somebody else, while a form stood open. */ changed: 1009,
  /** By the same form, whose answer was lost; what it says now is another thing. */ filed: 1010,
}

export const refuse = (text: string, code?: number): never => {
  throw new Refusal(text, code)
}

/** It takes one of these functions. */
export const refuseWithout = (...roles: string[]): never => {
  const others = whoMay(...roles)
  return refuse(others ? `权限不足，请联系${others}` : '权限不足', codes.noRight)
}

export const isDiskFull = (error: unknown) =>
  ['ENOSPC', 'SQLITE_FULL'].includes((error as { code?: string } | undefined)?.code ?? '')
