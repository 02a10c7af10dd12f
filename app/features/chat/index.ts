export { $pickUser, $pickUsers } from './pick/picking'
export { $forward } from './forward/forwarding'
