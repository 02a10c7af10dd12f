/** What callers of a picker may say; out of an address everything is text. */
export const isOn = (value: unknown) => value === true || value === 'true'
