export { float } from './floating'
export { startCall } from './start'
