/** What happened before somebody opened the demo: each feature tells its steps, and they are played in one order. */
export interface Past {
  /** The moment to which all of this has led. */
  now: number
  /** So many days before or after today. */
  day(days: number): string
  /** The same in working days: -1 is the last one that is over, 0 today or, on a day off, the next one. */
  workday(days: number): string
  /** Offices are closed then. */
  isFree(date: string): boolean
  /** Undefined where somebody is off, on leave or on a trip: then they do nothing. */
  shiftOn(name: string, date: string): 'day' | 'night' | undefined
  /** A while ago, or before the last working evening: nobody writes at night or on days off. */
  lately(minutes: number): number
  /** Something happens at its moment. What it answers, such as an id, steps of later moments read by asking for it. */
  step<T>(when: string | number, play: () => T | Promise<T>): () => T
}
