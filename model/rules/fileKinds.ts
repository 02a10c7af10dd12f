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
