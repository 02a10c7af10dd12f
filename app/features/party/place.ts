import { currentCompany } from '~/app/common/currentCompany'

/** Whose courses and trainings are meant; pages name the branch as they were given it. */
export const placeOf = (branch: number | string = 1) => ({ partyBuildingType: branch, ...currentCompany() })
