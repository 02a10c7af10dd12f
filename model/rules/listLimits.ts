/** So many records one request gets of a list that grows for years. */
export const mostOfPage = 500
/** So many records one request may name. */
export const mostNamed = 10_000
