import { statSync } from 'node:fs'
import { join } from 'node:path'
import type { MultipartFile, MultipartValue } from '@fastify/multipart'
import type { FastifyRequest } from 'fastify'
import { applicationApi } from '~/model/api'
import { noticeTypes } from '~/model/rules/noticeTypes'
import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import type { Attachment } from '../../core/data/files'
import { done } from '../../core/requests/replies'
import { whoAsks } from '../../core/requests/whoAsks'
import { isFileShown } from '../../core/data/fileLinks'
import type { Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { superAdmin } from '../../core/people/staff'
import { serveRests } from './resumedUploads'

const week = 7 * 86_400_000

/** Takes the one file of an upload as it arrives; the form's fields come before it. */
export const receiveOne = async (
  { office }: Pick<FeatureContext, 'office'>,
  request: FastifyRequest,
  about: (fields: Record<string, string>, file: MultipartFile) => Partial<Attachment> = () => ({}),
  /** Says what the file is for; when that is refused, nothing of it stays. */
  use?: (saved: Stored<Attachment>) => void,
): Promise<Stored<Attachment>> => {
  const asked = whoAsks(office, request)
  const file = (await request.file()) ?? refuse('请选择文件')
  const fields = Object.fromEntries(
    Object.entries(file.fields).flatMap(([name, field]) =>
      field && 'value' in field ? [[name, String((field as MultipartValue).value)]] : [],
    ),
  )
  const saved = await office.files.receive(file.file, {
    fileName: file.filename,
    bizCode: fields.bizCode ?? '',
    bizId: fields.bizId ?? '',
    organizationId: fields.organizationId ? asked.belongs(fields.organizationId) : null,
    userId: asked.user.id,
    ...about(fields, file),
  })
  try {
    office.atomic(() => use?.(saved))
  } catch (error) {
    office.files.remove(saved.id)
    throw error
  }
  return saved
}

export default (context: FeatureContext) => {
  const { uploads, office, serve } = context
  const { staff, notices } = office
  const shown = (saved: Stored<Attachment>) => {
    const { id, fileName, contentType, size } = saved
    return { id, url: office.files.address(saved), fileName, contentType, size }
  }
  uploads.post('/api/v1/attachment/upload', async request => ({
    code: 0,
    msg: '上传成功',
    data: shown(await receiveOne({ office }, request)),
  }))
  serveRests(context, shown)

  let isClosing = false
  let tidied: Promise<void> | undefined
  const tidy = () => void (tidied = office.files.tidy(() => isClosing).catch(error => console.error('files:', error)))
  // The data close after it.
  uploads.addHook('onClose', () => {
    isClosing = true
    return tidied
  })
  office.scheduledJobs.at('unused files', {
    ends: true,
    run: span => void (daysAt('03:00', span).length && office.after(tidy)),
  })

  const told = new Map<string, number>()
  /** What the operator has to mend, once a week as long as it lasts. */
  const warn = (about: string, name: string) => {
    if (Date.now() < (told.get(about) ?? -Infinity) + week) return
    told.set(about, Date.now())
    notices.send(staff.holders(undefined, superAdmin, 'ROLE_ORGANIZATION_MANAGER'), {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.news,
      name,
      params: { createTime: Date.now() },
    })
  }
  const look = () => {
    const free = office.files.freeShare()
    if (free <= 0.15) warn('room', `服务器存储空间仅剩${Math.floor(free * 100)}%，请联系运维人员扩容或清理`)
    // Written by each backup that has arrived; whoever makes none has none to miss.
    const backup = statSync(join(office.settings.data, 'backup.json'), { throwIfNoEntry: false })
    const days = backup && Math.floor((Date.now() - backup.mtimeMs) / 86_400_000)
    if (days && days >= 3) warn('backup', `服务器数据已${days}天没有备份，请联系运维人员处理`)
  }
  office.scheduledJobs.at('room on the disk', {
    run: span => void (daysAt('09:00', span).length && office.after(look)),
  })

  serve(applicationApi, {
    delAttachment({ params, user }) {
      const found = office.files.attachments.get(params.id) ?? refuse('文件不存在', codes.notFound)
      const { userId, organizationId } = found
      const isOwn =
        userId === user.id ||
        (!!organizationId && office.staff.rolesOf(user.id, organizationId).includes('ROLE_ORGANIZATION_MANAGER'))
      // Those of chats end with their messages.
      if (!isOwn || (found.secret && !office.files.guarded.has(found.bizCode)) || found.bizCode === 'im')
        refuse('权限不足', codes.noRight)
      // Forms delete at once, before they are saved: what a stored record still shows stays on disk.
      if (!isFileShown(office.store, found.key)) office.files.remove(found.id)
      return done('删除成功')
    },
  })
}
