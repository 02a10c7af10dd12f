/** Who answers for the app and for the data of those who use it. */
export interface Firm {
  name: string
  group: string
  /** Empty while the office has none of its own. */
  mail: string
  phone: string
}
