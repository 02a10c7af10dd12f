import type { Envelope } from '~/model/api/service'
import type { Taken } from '~/model/records/files'
import type { PmChangeRecord } from '~/model/records/projects'
import { useReply } from '~/app/common/useReply'

/** An answer in the shape that its page reads. */
export const useReplyAs = <Sent, Shown>(ask: () => Promise<Envelope<Sent>>, read: (sent: Sent) => Shown) =>
  useReply(async () => {
    const { data, ...reply } = await ask()
    return { ...reply, data: reply.code ? (undefined as never) : read(data) }
  })

/** What a record is to become, read and decided on as the record itself. */
export const useProposal = <T>(
  ask: () => Promise<Envelope<PmChangeRecord>>,
  read = (proposed: object): T => proposed as T,
) =>
  useReplyAs(ask, ({ content, id, pmProjectId, creatorName, auditResult, isAuditUser, pmAuditProcessVo }) => {
    const proposed = JSON.parse(content) as { attachments?: Taken[]; attachmentDtos?: Taken[] }
    return {
      ...read(proposed),
      attachments: proposed.attachments ?? proposed.attachmentDtos,
      id,
      pmProjectId,
      creatorName,
      auditResult,
      isAuditUser,
      auditProcess: pmAuditProcessVo,
    }
  })
