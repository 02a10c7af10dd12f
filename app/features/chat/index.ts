export { chatWith } from './openChat'
