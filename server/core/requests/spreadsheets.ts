import writeSheet, { type SheetData } from 'write-excel-file/node'

type Cell = string | number | null | undefined
export interface Column<T> {
  header: string
  width?: number
  /** How office programs show a number: `0%`. */
  format?: string
  value(row: T): Cell
}

/** A sheet that office programs open; its first line stays in sight. */
export const sheetOf = async <T>(
  name: string,
  columns: Column<T>[],
  rows: Iterable<T> | AsyncIterable<T>,
): Promise<Uint8Array> => {
  const data: SheetData = [columns.map(({ header }) => ({ value: header, fontWeight: 'bold' }))]
  for await (const row of rows)
    data.push(
      columns.map(({ value, format }) => (format ? { value: value(row) ?? undefined, format } : (value(row) ?? null))),
    )
  const written = writeSheet(data, {
    sheet: name,
    columns: columns.map(({ width = 12 }) => ({ width })),
    stickyRowsCount: 1,
  })
  return new Uint8Array(await written.toBuffer())
}
