/** A question of a device that isn't granted; the code stands in the answer. */
export class RefusedRequest extends Error {
  constructor(readonly code: number) {
    super(`refused ${code}`)
  }
}

export const refuse = (code: number): never => {
  throw new RefusedRequest(code)
}
