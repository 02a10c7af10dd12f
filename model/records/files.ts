import type { Id } from '~/model/api/service'

/** One uploaded file, as forms keep it and records hand it out. */
export interface AttachmentRecord {
  url: string
  /** Missing while it is on its way. */
  attachmentId?: Id
  id?: Id
  name: string
  uuid?: string
  isDir?: 0
  parentId?: number
  localUrl?: string
  size?: number
  contentType?: string
}

/** A file as records of the office hold it. */
export interface Taken {
  id: number
  url: string
  name: string
  fileName: string
  contentType: string
  size: number
}
