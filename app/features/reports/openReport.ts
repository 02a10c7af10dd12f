/*
 * Opens the detail page of a report from a list item, renaming `id` to `reportId` and fixing
 * `isReport` at 1, the one value the page's query type allows.
 */
import type { ReportListItem } from '~/model/records/reports'
import { openPage } from '~/app/frame/pages'

export const openReport = ({
  id,
  organizationId,
  projectId,
  reportTemplateId,
}: Pick<ReportListItem, 'id' | 'organizationId' | 'projectId' | 'reportTemplateId'>) =>
  openPage('/subpkgApprove/pages/report/reportDetail', {
    reportId: id,
    isReport: 1,
    organizationId,
    projectId,
    reportTemplateId,
  })
