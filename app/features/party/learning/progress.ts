import { partyCourseApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { Training } from '~/model/records/learning'
import type { Span } from '~/model/rules/learning'
import { isEnded } from '~/app/common/codes'
import { util } from '~/app/common/util'
import { toast } from '~/app/frame/messages'
import { lasting, storage } from '~/app/frame/storage'

// What somebody has learned outlives a cut line, a closed app and a logout.

interface Learned {
  userId: Id
  organizationId: Id
  trainingId: Id
  sectionId: Id
}
const waiting = 'courseLearned'
const all = () => lasting.get<Learned[]>(waiting) ?? []
const isSame = (one: Learned) => (other: Learned) => JSON.stringify(one) === JSON.stringify(other)
const without = (learned: Learned) => all().filter(other => !isSame(learned)(other))

const pause = 30_000
let isSending = false
let timer: ReturnType<typeof setTimeout> | undefined

/** One after the other; what the office can't take now comes later, what it refuses never again. */
const send = async () => {
  if (isSending) return
  isSending = true
  clearTimeout(timer)
  for (;;) {
    const next = storage.get('token') ? all().find(({ userId }) => userId === storage.get('userId')) : undefined
    if (!next) break
    const { userId: _, ...learned } = next
    const reply = await partyCourseApi.getCourseStudy({ ...learned, isCompleted: 1, projectId: util.projectId }).catch(() => undefined)
    const isAway = !reply || isEnded(reply.code) || (reply.code >= 500 && reply.code < 600)
    lasting.set(waiting, isAway ? [...without(next), next] : without(next))
    if (isAway) {
      timer = setTimeout(send, pause)
      break
    }
    if (reply.code) toast(reply.msg)
  }
  isSending = false
}
addEventListener('online', send)
document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && send())
void send()

const over = 2
/** A section is done: the office hears of it as soon as it can. What is looked up after a training counts no more. */
export const report = ({ id: trainingId, status }: Training, sectionId: Id) => {
  if (status === over) return
  const learned: Learned = { userId: storage.get<Id>('userId')!, organizationId: storage.get<Id>('OrganizingId')!, trainingId, sectionId }
  lasting.set(waiting, [...without(learned), learned])
  void send()
}

const films = 'courseSeen'
const most = 50
type Seen = Record<string, Span[]>

/** What this user has seen of a film on this phone. */
export const seenOf = (trainingId: Id, sectionId: Id, url: string) => {
  const key = [storage.get('userId'), trainingId, sectionId, url].join(' ')
  const all = () => lasting.get<Seen>(films) ?? {}
  const others = () => Object.entries(all()).filter(([other]) => other !== key)
  return {
    spans: all()[key] ?? [],
    keep: (spans: Span[]) => lasting.set(films, Object.fromEntries([...others().slice(1 - most), [key, spans]])),
  }
}
