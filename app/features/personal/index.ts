export { checkVersion } from './update'
