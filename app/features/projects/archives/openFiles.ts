/*
 * Opens an archive's file list, handing over its project, its audit result and the user's roles as
 * the page's query.
 */
import type { PmArchive } from '~/model/records/projects'
import { openPage } from '~/app/frame/pages'

export const path = '/subpkgProject/pages/archivesManagement/'

/**
 * Roles go into the query as numbers: true becomes 1, false 0.
 */
export const openFiles = ({ isAuditUser, isApplicationUser, auditResult, id, pmProjectId, pmProjectName }: PmArchive) =>
  openPage(`${path}fileList`, {
    isAuditUser: Number(isAuditUser),
    isApplicationUser: Number(isApplicationUser),
    auditResult,
    id,
    pmProjectId,
    type: 1,
    pmProjectName,
  })
