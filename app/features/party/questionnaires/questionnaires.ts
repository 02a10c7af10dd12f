/*
 * Gives the questionnaire pages their form and its place from the query, and short texts about a
 * form's author and state.
 */
import type { FormTemplate } from '~/model/records/forms'
import { usePageQuery } from '~/app/frame/pages'
import { placeOf } from '../branch'

export const path = '/subpkg1/pages/Partybuilding/partyCommittee/'

/** The form that a page is about, and where it belongs: pages hand all three on. */
export const useForms = () => {
  const {
    data,
    formType = 1,
    partyBuildingType = 1,
  } = usePageQuery<'/subpkg1/pages/Partybuilding/partyCommittee/putForm'>()
  // The text '2' becomes 2, so both place and passed carry a number.
  const type = Number(formType)
  return {
    template: data,
    // The branch is made a number for place only; passed keeps it as given.
    place: () => ({ ...placeOf(Number(partyBuildingType)), type }),
    passed: { formType: type, partyBuildingType },
  }
}

export const madeBy = ({ creatorName, createTime }: Pick<FormTemplate, 'creatorName' | 'createTime'>) =>
  `${creatorName} . ${createTime}`

/**
 * Only a flag of 0 waits. Undefined becomes NaN and yields nothing, so an unknown state shows no
 * mark.
 */
const waits = (flag: number | undefined, text: string) => (Number(flag) === 0 ? { text, look: 'wait' } : undefined)
export const unfilled = ({ isSubmit }: Pick<FormTemplate, 'isSubmit'>) => waits(isSubmit, '未填')
export const unset = ({ isSetMember }: FormTemplate) => waits(isSetMember, '人员未设置')
