/** `diskType` of a space: what it is for. */
export const diskTypes = { files: 1, album: 2 } as const

/** `spaceType`: whose it is. */
export const spaceTypes = { own: 1, shared: 2 } as const
