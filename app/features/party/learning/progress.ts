import type { Id } from '~/model/api/service'
import type { Training } from '~/model/records/learning'
import type { Span } from '~/model/rules/learning'
import { outbox } from '~/app/common/outbox'
import { util } from '~/app/common/util'
import { lasting, storage } from '~/app/frame/storage'

// What somebody has learned outlives a cut line, a closed app and a logout.

const over = 2
/** A section is done: the office hears of it as soon as it can. What is looked up after a training counts no more. */
export const report = ({ id: trainingId, status }: Training, sectionId: Id) => {
  if (status !== over) outbox.leave('learned', { trainingId, sectionId, isCompleted: 1, organizationId: storage.get<Id>('OrganizingId'), projectId: util.projectId })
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
