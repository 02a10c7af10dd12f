/** The query text of an object: its keys in order, both sides percent-encoded. Absent values are left out. */
export const queryText = (values: object): string =>
  Object.entries(values)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `${encodeURIComponent(key)}=${encodeURIComponent(String(value))}`)
    .join('&')
