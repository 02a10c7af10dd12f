/** So many records one request gets of a list that grows for years. */
export const mostOfPage = 500
