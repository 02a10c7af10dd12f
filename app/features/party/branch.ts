import { companyOfRequest } from '~/app/common/companyOfRequest'

export interface Branch {
  /** 1 the party, 2 its discipline, 3 the union */
  type: number | string
}

/** Whose courses and trainings are meant; pages name the branch as they were given it. */
export const placeOf = (branch: number | string = 1) => ({ partyBuildingType: branch, ...companyOfRequest() })
