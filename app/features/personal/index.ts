export { checkVersion } from './newVersion'
