/** In letters as wide as Chinese ones. */
export const widthOf = (text: unknown) => String(text ?? '').replace(/[^\u0020-\u00ff]/g, '--').length / 2

/** What tells apart names of a series, and versions of a file: the end of one that is too long for its place. `data-end` keeps it in sight. */
export const endOf = (name: string, room: number, letters = 10) =>
  widthOf(name) > room ? `…${Array.from(name).slice(-letters).join('')}` : undefined
