/** `uploadType`: what gets a name, or what is brought into a folder. */
export const uploadTypes = { folder: 1, files: 2, pictures: 3, films: 4, space: 5, album: 6, file: 7 } as const
