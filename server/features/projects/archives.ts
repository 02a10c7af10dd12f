import { pmArchivesApi } from '~/model/api'
import { archiveBodies } from '~/model/bodies/projects'
import type { Taken } from '~/model/records/files'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { passed, rejected } from '~/model/rules/decisionStates'
import { archiveTypes, roles } from '~/model/rules/projectOptions'
import { operateTypes } from '~/model/rules/noticeTypes'
import { isFound } from '~/model/rules/nameSearch'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { nextId, pageOf } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { type Kept, managed } from './fileAndChangeRecords'
import { decideWith, type KeptProject, type Projects, type Proposal } from './storedProjects'

interface Document extends Taken {
  rowId: number
  type: number
}
interface Archive {
  description: string
  documents: Document[]
  /** Who reads along, as the last change named them. */
  readers: { id: number; organizationId: OrganizationId | null }[]
}
type Sent = (typeof archiveBodies)['addArchives']['_output']

/** The documents of a project: they only join by decisions, and stay with who answers for them. */
export const serveArchives = ({ office, serve }: FeatureContext, projects: Projects) => {
  const { files, staff, store } = office
  const { nameOf } = staff
  const archives = managed<Archive>(office, projects, {
    name: 'pm archives',
    title: '档案',
    notice: 'ARCHIVESAPPROVAL',
    role: roles.archives,
    indexed: ['documents[].rowId'],
    only: ['isArchviesManagementExist', '当前项目已创建档案'],
    many: true,
    late: true,
    told: { operateType: operateTypes.asks },
    about: record => ({
      creatorUserName: nameOf(record.userId),
      attachmentCount: record.documents.length,
      creatorCreatTime: Date.parse(record.createTime),
    }),
    aboutChange: (_, proposal) => ({
      changeUserName: nameOf(proposal.userId),
      AddAttachmentCount: (proposal.proposed as Archive).documents.length,
      changeCreatTime: Date.parse(proposal.createTime),
    }),
    copied: (record, { name }) => ({
      operateType: operateTypes.copies,
      name: `${name}的档案抄送给您`,
      params: {
        creatorUserName: nameOf(record.userId),
        archivesDetailCount: record.documents.length,
        creatorCreatTime: Date.parse(record.createTime),
      },
    }),
    // Several may wait: the newest says who reads along, whichever passes last.
    applied: ({ id, documents }, { documents: more }: Archive) => ({
      documents: [...documents, ...more],
      readers: (lastChange(id)!.proposed as Archive).readers,
    }),
  })

  const lastChange = (objectId: number): Proposal | undefined =>
    archives.changes.records.first({ objectId, status: passed }, '-id')
  const recipientsOf = ({ readers, status }: Pick<Kept<Archive>, 'readers' | 'status'>) =>
    readers.map(({ id, organizationId }) => {
      return {
        id,
        copyRecipientId: id,
        copyRecipientName: nameOf(id),
        copyRecipientAvatar: staff.accounts.get(id)?.avatar ?? '',
        copyRecipientOrganizationId: organizationId,
        result: status === passed ? 1 : 0,
        updateTime: '',
      }
    })
  /** Where a reader works by now, if anywhere: at home, or in the project's company. */
  const placeOf = ({ id, organizationId: home }: Archive['readers'][number], { organizationId }: KeptProject) =>
    staff.isActive(id) ? [home, organizationId].find(place => place && staff.membership(id, place)) : undefined
  const shown = (record: Kept<Archive>, userId: UserId) => {
    const { readers, status } = record
    const project = archives.projectOf(record)
    return {
      ...archives.base(record, userId),
      description: record.description,
      attachmentCount: record.documents.length,
      // Its form sends them back.
      projectCopyRecipients: recipientsOf({ status, readers: readers.filter(reader => placeOf(reader, project)) }),
    }
  }
  const rowOf = ({ rowId, fileName, url, contentType, type }: Document) => ({
    id: rowId,
    fileName,
    url,
    contentType,
    pmDoucmentType: type,
  })

  /** The project's company reads along, the colleagues of whoever files, and who does so already. */
  const readersOf = (
    sent: Sent['projectCopyRecipients'],
    by: UserId,
    project: KeptProject,
    known: Archive['readers'],
  ) => {
    const isColleague = staff.colleagues(by)
    return sent.map(({ copyRecipientId: id, copyRecipientOrganizationId: home }) => {
      const place = placeOf({ id, organizationId: home ?? null }, project)
      const before = known.filter(reader => reader.id === id).map(({ organizationId }) => organizationId)
      const mayRead = place === project.organizationId || before.includes(place!) || isColleague(id, place)
      if (place && mayRead) return { id, organizationId: place }
      const own = staff.organizationsOf(by).map(({ id }) => id)
      return refuse(staff.goneText([id], ...[project.organizationId, ...before, ...own].filter(it => it !== null)))
    })
  }
  const archiveOf = (sent: Sent, userId: UserId, project: KeptProject, known: Archive['readers'] = []): Archive => ({
    description: sent.description,
    documents: files
      .taken(
        sent.arichivesDetais.map(({ annexId, annexName }) => ({ id: annexId, name: annexName })),
        userId,
      )
      .map((file, at) => {
        const type = sent.arichivesDetais[at].pmDoucmentType ?? 0
        return archiveTypes.some(({ value }) => value === type)
          ? { ...file, rowId: nextId(store), type }
          : refuse('请先选择档案分类')
      }),
    readers: readersOf(sent.projectCopyRecipients, userId, project, known),
  })

  const documentsOf = (found: Document[], query: { fileName: string } & Parameters<typeof pageOf>[1]) =>
    pageOf(found.filter(({ fileName }) => isFound(fileName, query.fileName)).map(rowOf), query)
  /** With those who read along by now: each change names them anew. */
  const detailOf = (record: Kept<Archive>, userId: UserId) => {
    const found = shown(record, userId)
    const steps = found.auditProcess.auditProcessDetails
    const last = lastChange(record.id)
    const isCopy = ({ type }: (typeof steps)[number]) => type === 2
    const copies = (last ? archives.changes.trail(last, userId).auditProcessDetails : steps).filter(isCopy)
    return {
      ...found,
      auditProcess: { ...found.auditProcess, auditProcessDetails: [...steps.filter(step => !isCopy(step)), ...copies] },
    }
  }

  serve(pmArchivesApi, archiveBodies, {
    getArchivesTypeList: () => archiveTypes,
    checkArchives: asked => archives.check(asked, asked.params.id),
    addArchives(asked) {
      const project = projects.open(asked, asked.body.pmProjectId)
      const archive = archiveOf(asked.body, asked.user.id, project)
      archives.file(asked, project.id, archive, { copies: archive.readers })
      return done('提交成功')
    },
    getArchivesList: asked => archives.list(asked, record => shown(record, asked.user.id)),
    getArchivesListDetail: asked => detailOf(archives.open(asked, asked.params.id), asked.user.id),
    archivesPass: decideWith(archives.chain, passed),
    archivesReject: decideWith(archives.chain, rejected),

    ChangeArchives(asked) {
      const record = archives.open(asked, asked.params.id)
      const project = archives.projectOf(record)
      const archive = archiveOf(asked.body, asked.user.id, project, record.readers)
      const content = {
        pmProjectName: project.name,
        pmProjectType: project.projectType,
        pmProjectId: project.id,
        projectId: 1,
        description: archive.description,
        projectCopyRecipients: recipientsOf({ ...archive, status: 0 }),
        arichivesDetais: archive.documents.map(({ id, fileName, url, contentType, type }) => ({
          annexId: id,
          annexName: fileName,
          url,
          contentType,
          pmDoucmentType: type,
        })),
      }
      // Whoever is away for a while stood on no form.
      const away = record.readers.filter(
        reader => !placeOf(reader, project) && reader.organizationId && staff.isAway(reader.id, reader.organizationId),
      )
      const proposed = { ...archive, readers: [...archive.readers, ...away] }
      archives.propose(asked, record.id, { content, proposed, copies: archive.readers })
      return done('提交成功')
    },
    getArchivesChangeList: archives.changeList,
    getArchivesListChangeDetail: asked => archives.changeRow(archives.change(asked, asked.params.id), asked.user.id),
    archivesChangePass: decideWith(archives.changes, passed),
    archivesChangeReject: decideWith(archives.changes, rejected),

    getFileList: asked => documentsOf(archives.open(asked, asked.query.archivesId).documents, asked.query),
    changeFileList: asked =>
      documentsOf((archives.change(asked, asked.params.id).proposed as Archive).documents, asked.query),
    delFileList(asked) {
      const wanted = (asked.query.archivesDetailIds ?? '').split(',').map(Number)
      const found = archives.records.find({ documents: { has: wanted }, status: passed }) as Kept<Archive>[]
      const [record] = found
      if (!record || found.length > 1 || !wanted.every(id => record.documents.some(({ rowId }) => rowId === id)))
        return refuse('附件不存在', codes.notFound)
      if (!archives.mayChange(record, asked.user.id)) refuse('您无权进行删除', codes.noRight)
      archives.records.change(record.id, { documents: record.documents.filter(({ rowId }) => !wanted.includes(rowId)) })
      return done('删除成功')
    },
  })
  return archives
}
