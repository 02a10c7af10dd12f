/*
 * Opens the file list of a project's archive and loads the document types for a form.
 */
import { shallowRef } from 'vue'
import { pmArchivesApi } from '~/model/api'
import type { PmArchive, ProjectEntry } from '~/model/records/projects'
import { toast } from '~/app/frame/messages'
import { openPage } from '~/app/frame/pages'

export const path = '/subpkgProject/pages/archivesManagement/'

/**
 * The two role flags travel in the query as 1 or 0.
 */
export const openFiles = ({ isAuditUser, isApplicationUser, auditResult, id, pmProjectId, pmProjectName }: PmArchive) =>
  openPage(`${path}fileList`, { isAuditUser: Number(isAuditUser), isApplicationUser: Number(isApplicationUser), auditResult, id, pmProjectId, type: 1, pmProjectName })

/** What the office calls a project's documents. */
export const useDocumentTypes = () => {
  // Empty until the office answers, and still empty after a failure; a refusing code and a failed
  // request show the same toast.
  const types = shallowRef<ProjectEntry[]>([])
  const failed = () => toast('页面数据请求失败请稍后再试')
  void pmArchivesApi.getArchivesTypeList().then(({ code, data }) => (code === 0 ? void (types.value = data) : failed()), failed)
  return types
}
