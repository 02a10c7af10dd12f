import type { Taken } from '~/model/records/files'
import type { Field } from '~/model/rules/formFields'
import { projectTypes } from '~/model/rules/projects'

export const nameOfType = (type: number) => projectTypes.find(({ value }) => value === type)?.name ?? ''

/** Whose record this is, among what it says. */
export const projectFacts: Field[] = [
  {
    key: 'projectType',
    label: '项目类型',
    kind: 'choice',
    options: projectTypes.map(({ value, name }) => ({ code: value, name })),
  },
  { key: 'projectName', label: '所属项目', kind: 'text' },
]

/** What belongs to a project: pictures and documents in one list. */
export const projectFiles = (label = '项目附件'): Field => ({
  key: 'attachments',
  label,
  kind: 'files',
  sent: 'annex',
  most: 9,
  renames: true,
  heaviest: 200,
  format: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'doc', 'xls', 'ppt', 'pdf', 'docx', 'xlsx', 'pptx'],
})
/** As lists and forms show them; proposals name new files another way. */
export const filesOf = (files: (Partial<Taken> & { annexId?: number; annexName?: string })[] = []) =>
  files.map(file => ({
    ...file,
    id: file.id ?? file.annexId,
    name: file.fileName ?? file.annexName ?? file.name ?? '',
    url: file.url ?? '',
  }))
