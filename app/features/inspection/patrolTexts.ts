import type { AttachmentRecord } from '~/model/records/files'

export const path = '/subpkg1/pages/inspection/'

/** When somebody was there, and when the office heard of it, if their phone had no network. */
export const saidTime = (time: string, arrived?: string) =>
  arrived ? `${time} 补传 ${arrived.slice(arrived.startsWith(time.slice(0, 10)) ? 11 : 5, 16)}` : time

/** Pictures travel as a list or as its JSON text. */
export const picturesOf = (picture?: string | AttachmentRecord[] | null): AttachmentRecord[] =>
  typeof picture === 'string' ? ((JSON.parse(picture || '[]') as AttachmentRecord[] | null) ?? []) : (picture ?? [])
