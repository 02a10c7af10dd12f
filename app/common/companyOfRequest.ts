import { appProjectId } from '~/app/common/buildSettings'
import { storage } from '~/app/frame/storage'

/** Where the user is at work: most requests say so. */
export const companyOfRequest = () => ({ projectId: appProjectId, organizationId: storage.get('OrganizingId') })
