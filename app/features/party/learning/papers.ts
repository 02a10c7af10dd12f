import type { Section, Training } from '~/model/records/learning'
import { getDate } from '~/model/rules/days'
import { checkFile } from '~/app/common/documents'
import { opened } from '~/app/common/opened'
import { toast } from '~/app/frame/messages'
import { onPageShow } from '~/app/frame/moments'
import { report } from './progress'

const cache = 'courseStudyList'

/** Opens the documents of a training: each counts once it has really been shown. */
export const usePapers = (training: Training) => {
  let asked: { section: Section; since: string } | undefined
  const count = () => {
    if (!asked) return
    const { section, since } = asked
    const shown = opened.find(section.resource.resource[0].id, cache)
    if (!shown || shown.date < since) return
    asked = undefined
    report(training, section.id)
  }
  // Large ones open from a page of their own.
  onPageShow(count)
  return async (section: Section) => {
    const [file] = section.resource.resource
    if (!file) return toast('文件下载失败')
    asked = { section, since: getDate() }
    await checkFile(file, cache)
    count()
  }
}
