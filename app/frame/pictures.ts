/** The browser keeps them: they show where there is no network later. */
export const fetchPictures = (addresses: string[]) => {
  for (const address of addresses) new Image().src = address
}
