export { codes } from './openedFor'
