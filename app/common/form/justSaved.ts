import type { Values } from '~/model/rules/formFields'

/** A slow line shows a list within this time, in ms. */
const soon = 30_000
let last: { row: string; changes: string; at: number } | undefined

/**
 * The list behind a form is read again once the form has closed: whoever opens the same row sooner would find it as it
 * was before they saved it.
 */
export const justSaved = (path: string, record: object) => {
  const row = path + JSON.stringify(record)
  return {
    changes: () =>
      last?.row === row && Date.now() - last.at < soon ? (JSON.parse(last.changes) as Values) : undefined,
    keep(changes: Values) {
      last = { row, changes: JSON.stringify(changes), at: Date.now() }
    },
  }
}
