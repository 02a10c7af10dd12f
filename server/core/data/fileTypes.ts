/** What browsers may show in place; everything else is handed over as a download. */
const shownTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  heic: 'image/heic',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  pdf: 'application/pdf',
  txt: 'text/plain; charset=utf-8',
}

/** What browsers don't show, but pages tell apart. */
const otherTypes: Record<string, string> = {
  zip: 'application/zip',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
}

const ending = (name: string) => /\.(\w{1,8})$/.exec(name)?.[1].toLowerCase() ?? ''

/** By the ending of its name; "" for what nobody knows. */
export const typeOf = (name: string) => shownTypes[ending(name)] ?? otherTypes[ending(name)] ?? ''

/** As what it is sent: what browsers don't show in place is a download. */
export const sentAs = (name: string) => shownTypes[ending(name)] ?? download
export const download = 'application/octet-stream'
