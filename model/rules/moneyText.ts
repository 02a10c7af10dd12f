const amount = /^-?\d{1,12}(\.(\d{1,2}0*)?)?$/

/** People group their thousands: "1,200.50". */
export const ungrouped = (value: unknown) => {
  const text = String(value).trim()
  return /^-?\d{1,3}([,，]\d{3})+(\.\d*)?$/.test(text) ? text.replaceAll(/[,，]/g, '') : text
}
export const isAmount = (value: unknown) => amount.test(ungrouped(value))

/** Nobody has to count noughts; what is no amount stays as it was typed. */
export const moneyText = (value: unknown, unit = '') =>
  isAmount(value)
    ? `${Number(ungrouped(value)).toLocaleString('en', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}${unit}`
    : String(value)
