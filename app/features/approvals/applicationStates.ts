import { statuses } from '~/model/rules/applicationForms'

const looks = ['wait', 'good', 'bad']

/** How an application stands, in a word and its look. */
export const stateOf = (status: number) => ({ text: statuses[status] ?? '', look: looks[status] ?? '' })
