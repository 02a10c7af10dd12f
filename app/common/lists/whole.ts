declare const whole: unique symbol
/** All rows that there are, not only those that have come so far: nothing else is ticked as a whole. */
export type Whole<T> = T[] & { readonly [whole]: true }

/** For what the office answers without pages, and for all of one sort among such rows. */
export const asWhole = <T>(rows: T[]) => rows as Whole<T>
