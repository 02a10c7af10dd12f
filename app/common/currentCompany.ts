import type { Id } from '~/model/api/service'
import { util } from '~/app/common/util'
import { storage } from '~/app/frame/storage'

/** Where the user is at work: most requests say so. */
export const currentCompany = () => ({ projectId: util.projectId, organizationId: storage.get<Id>('OrganizingId') })
