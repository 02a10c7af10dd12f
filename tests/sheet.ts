import { unzipSync } from 'fflate'

/** The lines of a sheet, each with its cells by the names of their columns. */
export const linesOf = (bytes: Uint8Array): Record<string, string>[] => {
  const files = unzipSync(new Uint8Array(bytes))
  const read = (name: string) => new TextDecoder().decode(files[name])
  const plain = (text: string) =>
    text
      .replace(/<[^>]*>/g, '')
      .replace(/&lt;/g, '<')
      .replace(/&gt;/g, '>')
      .replace(/&amp;/g, '&')
  const texts = [...read('xl/sharedStrings.xml').matchAll(/<si>.*?<\/si>/gs)].map(([text]) => plain(text))
  const [head, ...rows] = [...read('xl/worksheets/sheet1.xml').matchAll(/<row [^>]*>(.*?)<\/row>/gs)].map(([, row]) =>
    Object.fromEntries(
      [...row.matchAll(/<c r="([A-Z]+)\d+"([^>]*)>(.*?)<\/c>/gs)].map(([, column, kind, cell]) => [
        column,
        kind.includes('t="s"') ? texts[Number(plain(cell))] : plain(cell),
      ]),
    ),
  )
  return rows.map(row => Object.fromEntries(Object.entries(row).map(([column, text]) => [head[column], text])))
}
