import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { furnishDisk } from './demo'
import { codes, openDisk } from './storedFiles'
import { openShownFiles } from './shownFiles'
import { serveSpaces } from './spaces'
import { serveFiles } from './fileRequests'
import { serveShares } from './sharedFiles'

/** Files of one's own, of shared spaces and albums, and of the party's branches. */
export default (context: FeatureContext) => {
  const { office } = context
  const { staff, files, scheduledJobs } = office
  const disk = openDisk(office)
  const { entries } = disk
  const shown = openShownFiles(office, disk)

  for (const code of codes)
    files.business(code, {
      // Until it has a place, it is for whoever has sent it.
      opens({ id, userId: sender }, userId) {
        const places = entries.find({ attachmentId: id })
        return places.length ? places.some(entry => disk.right(userId, entry) > 0) : sender === userId
      },
    })
  staff.whenLeaving('spaces and shared files', place => {
    const { inherited, back } = disk.leave(place)
    const leaver = shown.personOf(place.userId).name
    for (const [heir, names] of inherited) {
      const some = names.slice(-3).map(name => `“${name}”`)
      shown.tell(
        [heir],
        place.organizationId,
        `${leaver}已离职，共享空间${some.join('、')}${names.length > some.length ? `等${names.length}个` : ''}由您接管`,
      )
    }
    for (const space of back)
      shown.tell(
        space.members.filter(id => id !== space.ownerId),
        space.organizationId,
        `${leaver}已离职，其解散的${shown.spoken(space)}已恢复`,
        { isAlbum: shown.isAlbum(space) },
      )
  })
  scheduledJobs.at('removed disk files', {
    ends: true,
    *run(span) {
      if (daysAt('03:00', span).length) yield* disk.tidy()
    },
  })

  serveSpaces(context, disk, shown)
  serveFiles(context, disk, shown)
  serveShares(context, disk, shown)

  office.demo.scenes.disk = past => furnishDisk(office, past, disk)
}
