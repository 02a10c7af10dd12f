export interface FileKind {
  label: string
  /** Among the app's pictures of files; a picture shows itself. */
  icon?: string
  opens: 'picture' | 'video' | 'document' | 'nothing'
}

const classes: [part: string, found: FileKind][] = [
  ['image', { label: '图片', opens: 'picture' }],
  ['pdf', { label: 'pdf', icon: 'pdf', opens: 'document' }],
  ['zip', { label: 'zip', icon: 'zip', opens: 'nothing' }],
  ['video', { label: '视频', icon: 'video', opens: 'video' }],
  ['word', { label: '文档', icon: 'text', opens: 'document' }],
  ['spreadsheetml.sheet', { label: 'xls', icon: 'exl', opens: 'document' }],
  ['presentationml.presentation', { label: 'ppt', icon: 'pdf', opens: 'document' }],
]
const other: FileKind = { label: '-', icon: 'text', opens: 'document' }

/** What a file is called, looks like and opens in, by its MIME type. */
export const fileKindOf = (contentType?: string | null): FileKind =>
  classes.find(([part]) => contentType?.includes(part))?.[1] ?? other

/** A few KB can unpack to so many dots that a phone's browser ends. Cameras of 50 million take some more. */
export const mostDots = 51e6

const units = ['B', 'KB', 'MB', 'GB']
/** How much a file holds. Lists of files that name one unit have whole ones. */
export const sizeText = (bytes: number, unit?: 'kb' | 'M') => {
  if (unit) return `${Math.trunc(bytes / (unit === 'M' ? 1024 ** 2 : 1024))}${unit}`
  const at = Math.min(units.length - 1, Math.floor(Math.log2(bytes || 1) / 10))
  const value = (bytes || 0) / 1024 ** at
  return `${at ? value.toFixed(value < 10 ? 1 : 0) : value} ${units[at]}`
}
