import type { Action, Purpose } from './common/recordLists'

/** The code by which an address says what the page of a record is opened for. */
export const codes = {
  project: { view: 1, change: 2, audit: 3 },
  projectChange: { view: 1, audit: 2 },
  baseline: { new: 1, change: 2, audit: 3, view: 4 },
  baselineChange: { view: 1, audit: 2 },
  progressReport: { view: 1, audit: 2 },
  members: { new: 1, change: 2, audit: 3, view: 4 },
  membersChange: { view: 1, audit: 2 },
  archive: { new: 1, change: 2, view: 3, audit: 4 },
  archiveChange: { audit: 1, view: 2 },
  contract: { view: 1, change: 2, audit: 3, new: 4 },
  contractChange: { view: 2, audit: 3 },
  plan: { new: 1, view: 2, change: 3, audit: 4 },
  planChange: { view: 2, audit: 4 },
  moneyReport: { new: 1, view: 2, audit: 4 },
  risk: { new: 1, view: 2, audit: 3 },
  assignment: { view: 2, audit: 3, change: 4 },
  log: { new: 1, view: 2, audit: 3 },
} as const satisfies Record<string, Partial<Record<Purpose, number>>>

export type Code<Page extends keyof typeof codes> = (typeof codes)[Page][keyof (typeof codes)[Page]]

/** A page that doesn't know what a row was tapped for is opened to read. */
export const codeFor = <Codes extends { view: number }>(codes: Codes, action: Action) =>
  codes[action in codes ? (action as keyof Codes) : 'view']
