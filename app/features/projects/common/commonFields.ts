import type { Taken } from '~/model/records/files'
import type { Field } from '~/model/rules/formFields'
import { projectTypes } from '~/model/rules/projectOptions'
import { finished } from '~/model/rules/projectStages'

export const nameOfType = (type: number) => projectTypes.find(({ value }) => value === type)?.name ?? ''

/** A text among what a record says. */
export const fact = (key: string, label: string): Field => ({ key, label, kind: 'text' })
export const typeFact = (key: 'projectType' | 'pmProjectType'): Field => ({
  key,
  label: '项目类型',
  kind: 'choice',
  options: projectTypes.map(({ value, name }) => ({ code: value, name })),
})
/** Whose record this is. */
export const projectFacts: Field[] = [typeFact('projectType'), fact('projectName', '所属项目')]

/** Nobody reports on a stage that is finished. */
export const warnsOf = (status: unknown) => (status === finished ? '阶段完成后不能再变更' : undefined)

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
