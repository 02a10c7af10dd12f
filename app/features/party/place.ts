import type { Id } from '~/model/api/service'
import { util } from '~/app/common/util'
import { storage } from '~/app/frame/storage'

/** Whose courses and trainings are meant; pages name the branch as they were given it. */
export const placeOf = (branch: number | string = 1) => ({ partyBuildingType: branch, projectId: util.projectId, organizationId: storage.get<Id>('OrganizingId') })
