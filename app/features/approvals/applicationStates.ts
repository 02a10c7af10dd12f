import { statuses } from '~/model/rules/applicationForms'

/** What pay and limits take of a leave, where its form says something else. */
export const countedAs = (said: unknown, taken: number | undefined) =>
  Number(said) && taken !== undefined && Number(said) !== taken ? `假期和工资按${taken.toFixed(1)}小时计` : ''

const looks = ['wait', 'good', 'bad']

/** How an application stands, in a word and its look. */
export const stateOf = (status: number) => ({ text: statuses[status] ?? '', look: looks[status] ?? '' })
