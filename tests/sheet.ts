import { readBook } from '~/app/features/viewers/spreadsheet'

/** The lines of a sheet as office programs show them, each with its cells by the names of their columns. */
export const linesOf = (bytes: Uint8Array): Record<string, string>[] => {
  const [head, ...rows] = readBook(bytes)[0].parts.flat()
  return rows.map(row =>
    Object.fromEntries(row.flatMap(({ text }, column) => (text ? [[head[column].text, text]] : []))),
  )
}
