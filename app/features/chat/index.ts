export { $pickUser, $pickUsers } from './pick/picking'
