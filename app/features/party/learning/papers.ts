import { onUnmounted } from 'vue'
import type { Section, Training } from '~/model/records/learning'
import { checkFile } from '~/app/common/documents'
import { opened } from '~/app/common/opened'
import { toast } from '~/app/frame/messages'
import { report } from './progress'

const cache = 'courseStudyList'

/** Opens the documents of a training: each counts once it is really shown. */
export const usePapers = (training: Training) => {
  let asked: Section | undefined
  onUnmounted(
    // Large ones come later, from a page of their own.
    opened.onOpen((file, where) => {
      if (!asked || where !== cache || file.id !== asked.resource.resource[0].id) return
      report(training, asked.id)
      asked = undefined
    }),
  )
  return async (section: Section) => {
    const [file] = section.resource.resource
    if (!file) return toast('文件下载失败')
    asked = section
    await checkFile(file, cache)
  }
}
