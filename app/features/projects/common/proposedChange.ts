import type { Envelope, Id } from '~/model/api/service'
import type { Taken } from '~/model/records/files'
import type { PmChangeRecord } from '~/model/records/projects'
import { pending } from '~/model/rules/decisionStates'
import { useReply } from '~/app/common/useReply'

/** An answer in the shape that its page reads. */
export const useReplyAs = <Sent, Shown>(ask: () => Promise<Envelope<Sent>>, read: (sent: Sent) => Shown) =>
  useReply(async () => {
    const { data, ...reply } = await ask()
    return { ...reply, data: reply.code ? (undefined as never) : read(data) }
  })

/**
 * What a record is to become, read and decided on as the record itself. `stands` asks for it as it is by now: whoever
 * decides sees what differs.
 */
export const useProposal = <T extends object>(
  ask: () => Promise<Envelope<PmChangeRecord>>,
  {
    read = (record: object) => record as T,
    stands,
  }: { read?: (record: object) => T; stands?: (id: Id) => Promise<Envelope<object>> } = {},
) =>
  useReply(async () => {
    const { data, ...reply } = await ask()
    if (reply.code) return { ...reply, data: undefined as never }
    const { content, id, objectId, pmProjectId, projectName, creatorName, auditResult, pmAuditProcessVo } = data
    const now = stands && objectId && auditResult === pending ? await stands(objectId) : undefined
    const shown = (record: object) => {
      const { attachments, attachmentDtos } = record as { attachments?: Taken[]; attachmentDtos?: Taken[] }
      return {
        ...read(record),
        attachments: attachments ?? attachmentDtos,
        ...(projectName ? { projectName, pmProjectName: projectName } : {}),
        creatorName,
      }
    }
    return {
      ...reply,
      data: {
        ...shown(JSON.parse(content) as object),
        was: now?.code === 0 ? shown(now.data) : undefined,
        id,
        pmProjectId,
        auditResult,
        auditProcess: pmAuditProcessVo,
      },
    }
  })

type Named = [key: string, name: string]
/** Who or what is to come and to go. */
export const movesOf = (then: Named[] | undefined, now: Named[]) => {
  const missing = (some: Named[], others: Named[]) =>
    some.flatMap(([key, name]) => (others.some(([other]) => other === key) ? [] : name)).join('、')
  const moves = then ? { 新增: missing(now, then), 移除: missing(then, now) } : {}
  return Object.entries(moves)
    .flatMap(([what, names]) => (names ? `${what}${names}` : []))
    .join('；')
}
