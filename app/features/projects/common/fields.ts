import type { Taken } from '~/model/records/files'
import type { Field } from '~/model/rules/fields'

/** What belongs to a project: pictures and documents in one list. */
export const projectFiles = (label = '项目附件'): Field => ({
  key: 'attachments', label, kind: 'files', sent: 'annex', most: 9, renames: true, heaviest: 200,
  format: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'doc', 'xls', 'ppt', 'pdf', 'docx', 'xlsx', 'pptx'],
})
/** As lists and forms show them; proposals name new files another way. */
export const filesOf = (files: (Partial<Taken> & { annexId?: number; annexName?: string })[] = []) =>
  files.map(file => ({ ...file, id: file.id ?? file.annexId, name: file.fileName ?? file.annexName ?? file.name ?? '', url: file.url ?? '' }))
