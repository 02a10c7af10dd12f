import { partyCourseApi } from '~/model/api'
import type { Section, Training } from '~/model/records/learning'
import { mostSpans, type Span } from '~/model/rules/learnedLessons'
import { reportFault } from '~/app/frame/appFaults'
import { seenFilms } from '~/app/common/session'
import { showRefusal } from '~/app/common/showReply'
import { lasting, storage } from '~/app/frame/storage'

const most = 50
type Seen = Record<string, Span[]>
declare module '~/app/frame/storage' {
  interface LastingKeys {
    courseSeen: Seen
  }
}

/** What this user has seen of the film of a section, on this phone and on others. */
export const seenOf = ({ id: trainingId }: Training, { id: sectionId, resource }: Section) => {
  const [film] = resource.resource
  const key = [storage.get('userId'), trainingId, sectionId, film?.url].join(' ')
  const all = () => lasting.get(seenFilms) ?? {}
  const others = () => Object.entries(all()).filter(([other]) => other !== key)
  return {
    spans: all()[key] ?? [],
    keep: (spans: Span[]) => lasting.set(seenFilms, Object.fromEntries([...others().slice(1 - most), [key, spans]])),
    /** Browsers forget what they keep, and some people go on elsewhere. */
    async share(spans: Span[]) {
      const reply = await partyCourseApi
        .getCourseStudy({ trainingId, sectionId, isCompleted: 0, filmId: film?.id, seen: spans.slice(0, mostSpans) })
        .catch(reportFault)
      // Somebody may have changed the training: what is seen from now on counts for nothing.
      if (reply) showRefusal(reply)
      return reply?.data?.seen ?? []
    },
  }
}
