/** Whether somebody who seeks this finds it: in capitals or not, for phones begin each search with one. */
export const isFound = (text: string | undefined, sought: string | undefined) => {
  const wanted = sought?.trim().toLowerCase()
  return !wanted || !!text?.toLowerCase().includes(wanted)
}
