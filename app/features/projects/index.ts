export { codes } from './pagePurposes'
