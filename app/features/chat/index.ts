export { $pickUser, $pickUsers } from './pick/picking'
export { chatWith } from './openChat'
export { $forward } from './forward/forwarding'
