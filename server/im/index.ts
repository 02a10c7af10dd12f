import type { Store } from '../core/database'
import type { Staff } from '../core/staff'
import { openTokens } from './tokens'

export interface ImParts {
  store: Store
  staff: Staff
  /** Runs once the transaction under way is on disk. */
  after(tell: () => void): void
}

export const openMessages = ({ store }: ImParts) => ({
  tokens: openTokens(store),
})
