import { appProjectId } from '~/app/common/buildSettings'

/** Whole days of one company, or of all that the user manages. */
export const filterOf = (organizationId: number, first: string, last: string) => ({
  ...(organizationId ? { projectId: appProjectId, organizationId } : {}),
  startTime: `${first} 00:00:00`,
  endTime: `${last} 23:59:59`,
})
