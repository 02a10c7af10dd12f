import { partyCourseApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { Section, Training } from '~/model/records/learning'
import { mostSpans, type Span } from '~/model/rules/learning'
import { here } from '~/app/common/here'
import { outbox } from '~/app/common/outbox'
import { lasting, storage } from '~/app/frame/storage'

// What somebody has learned outlives a cut line, a closed app and a logout.

const over = 2
/** A section is done: the office hears of it as soon as it can. What is looked up after a training counts no more. */
export const report = ({ id: trainingId, status }: Training, sectionId: Id) => {
  if (status !== over) outbox.leave('learned', { trainingId, sectionId, isCompleted: 1, ...here() })
}

const films = 'courseSeen'
const most = 50
type Seen = Record<string, Span[]>

/** What this user has seen of the film of a section, on this phone and on others. */
export const seenOf = ({ id: trainingId }: Training, { id: sectionId, resource }: Section) => {
  const [film] = resource.resource
  const key = [storage.get('userId'), trainingId, sectionId, film?.url].join(' ')
  const all = () => lasting.get<Seen>(films) ?? {}
  const others = () => Object.entries(all()).filter(([other]) => other !== key)
  return {
    spans: all()[key] ?? [],
    keep: (spans: Span[]) => lasting.set(films, Object.fromEntries([...others().slice(1 - most), [key, spans]])),
    /** Browsers forget what they keep, and some people go on elsewhere. */
    async share(spans: Span[]) {
      const reply = await partyCourseApi.getCourseStudy({ trainingId, sectionId, isCompleted: 0, filmId: film?.id, seen: spans.slice(0, mostSpans) }).catch(() => undefined)
      return reply?.data?.seen ?? []
    },
  }
}
