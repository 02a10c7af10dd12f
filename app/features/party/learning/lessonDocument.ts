/*
 * Opens the first document of a section, or shows a failure message when the section has none.
 */
import type { Section, Training } from '~/model/records/learning'
import { checkFile } from '~/app/common/openDocuments'
import { toast } from '~/app/frame/dialogs'

/** Opens the document of a section. */
export const openPaper = ({ id: trainingId }: Training, { id: sectionId, resource }: Section) => {
  // An empty list leaves file undefined, which leads to the message; further documents are
  // ignored.
  const [file] = resource.resource
  return file ? checkFile(file, 'courseStudyList', { trainingId, sectionId }) : toast('文件下载失败')
}
