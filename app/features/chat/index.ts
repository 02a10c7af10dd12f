export type { PickQuery, Purpose } from './pick/purposes'
export { chatWith } from './openChat'
