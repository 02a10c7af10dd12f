/** So many reports of a day are there at once. */
export const first = 20
