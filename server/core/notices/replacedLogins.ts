/** A device on which somebody is logged in. */
export interface Login {
  clientId: string
  /** Of a phone or a pad: somebody has one of each. */
  kind: string
  /** 1 for a tab in the browser of a phone or pad, which knows nothing of the app on the home screen. */
  inTab: number
  since: number
}

/**
 * Whether who has just come, or logged in later, ends their login on another device: in a tab only those in other tabs,
 * for the app may be on the same phone. Whoever comes back to the app keeps a tab that they have opened since.
 */
export const replaces = (login: Login, other: Login) =>
  login.clientId !== other.clientId &&
  login.kind === other.kind &&
  (login.inTab === other.inTab || (!login.inTab && login.since > other.since))
