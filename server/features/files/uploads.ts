import type { MultipartFile, MultipartValue } from '@fastify/multipart'
import type { FastifyRequest } from 'fastify'
import { applicationApi } from '~/model/api'
import type { FeatureContext } from '../../core/featureContext'
import type { Attachment } from '../../core/data/attachment'
import { done } from '../../core/requests/replies'
import { whoAsks } from '../../core/requests/whoAsks'
import type { Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { serveRests } from './resumedUploads'

/** Takes the one file of an upload as it arrives; the form's fields come before it. */
export const receiveOne = async (
  { office }: Pick<FeatureContext, 'office'>,
  request: FastifyRequest,
  about: (fields: Record<string, string>, file: MultipartFile) => Partial<Attachment> = () => ({}),
  /** Says what the file is for; when that is refused, nothing of it stays. */
  use?: (saved: Stored<Attachment>) => void,
): Promise<Stored<Attachment>> => {
  const asked = whoAsks(office, request, { anybody: true })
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

/** Files that forms bring, and take back. */
export const serveUploads = (context: FeatureContext) => {
  const { uploads, office, serve } = context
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

  serve(applicationApi, {
    delAttachment: {
      anybody: true,
      run({ params, user }) {
        const found = office.files.attachments.get(params.id) ?? refuse('文件不存在', codes.notFound)
        const { userId, organizationId } = found
        const isOwn =
          userId === user.id ||
          (!!organizationId && office.staff.rolesOf(user.id, organizationId).includes('ROLE_ORGANIZATION_MANAGER'))
        // Those of chats end with their messages.
        if (!isOwn || !office.files.mayDelete(found)) refuse('权限不足', codes.noRight)
        // Forms delete at once, before they are saved: what a stored record still shows stays on disk.
        office.files.removeUnshown([found])
        return done('删除成功')
      },
    },
  })
}
