import type { Values } from '~/model/rules/formFields'

/** The body of a page that sends its values in its own way: what the form says, beside what it said when it was opened. */
export const changedBody = <Said extends object>(
  said: (values: Values) => Said,
  { opened, ...values }: Values,
): Said & { opened?: Said } => ({
  ...said(values),
  ...(opened ? { opened: said(opened as Values) } : {}),
})
