import writeSheet, { type SheetData } from 'write-excel-file/node'

type Cell = string | number | null | undefined
export interface Column<T> {
  header: string
  width?: number
  /** How office programs show a number: `0%`. */
  format?: string
  value(row: T): Cell
}

/** Days and moments can be grouped, filtered and counted with only as such. */
const momentOf = (text: unknown) => {
  const [, day, time = '00:00', seconds] =
    (typeof text === 'string' && /^(\d{4}-\d\d-\d\d)(?: (\d\d:\d\d)(:\d\d)?)?$/.exec(text)) || []
  const value = new Date(`${day}T${time}${seconds ?? ''}Z`)
  // Sheets begin with 1900.
  if (!day || day < '1901' || isNaN(value.getTime())) return
  return { value, format: `yyyy-mm-dd${(text as string)[10] ? ` hh:mm${seconds ? ':ss' : ''}` : ''}` }
}

/** Office programs show the lines of a long text only if they are told, and make no room for them. Chinese letters are as wide as two others. */
const longText = (value: Cell, width: number) => {
  if (typeof value !== 'string' || !(value.length * 2 > width || value.includes('\n'))) return
  const wide = (line: string) => line.length + (line.match(/[\u2e80-\uffff]/g)?.length ?? 0)
  const lines = value.split('\n').reduce((sum, line) => sum + (Math.ceil(wide(line) / width) || 1), 0)
  return lines > 1 ? { value, wrap: true, height: 15 * Math.min(lines, 27) } : undefined
}

/** A sheet that office programs open; its first line stays in sight. */
export const sheetOf = async <T>(
  name: string,
  columns: Column<T>[],
  rows: Iterable<T> | AsyncIterable<T>,
): Promise<Uint8Array> => {
  const data: SheetData = [columns.map(({ header }) => ({ value: header, fontWeight: 'bold' }))]
  const widths = columns.map(({ width = 12 }) => width)
  for await (const row of rows)
    data.push(
      columns.map((column, at) => {
        const value = column.value(row) ?? undefined
        const moment = momentOf(value)
        // What is too narrow for a moment shows none of it.
        if (moment) widths[at] = Math.max(widths[at], moment.format.length + 2)
        const told = moment ?? longText(value, widths[at])
        return told ?? (column.format ? { value, format: column.format } : (value ?? null))
      }),
    )
  const written = writeSheet(data, {
    sheet: name,
    columns: widths.map(width => ({ width })),
    stickyRowsCount: 1,
  })
  return new Uint8Array(await written.toBuffer())
}
