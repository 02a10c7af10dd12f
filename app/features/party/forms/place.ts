/*
 * Gathers what the form pages share: the start of their addresses, the current organization and
 * project, and the form with its type and branch from the page's query.
 */
import type { FormTemplate } from '~/model/records/forms'
import { util } from '~/app/common/util'
import { usePageQuery } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'

export const path = '/subpkg1/pages/Partybuilding/partyCommittee/'

/**
 * Read anew at each call, so a change of organization or project is noticed.
 */
export const here = () => ({ organizationId: storage.get<number>('OrganizingId'), projectId: util.projectId })

/** The form that a page is about, and where it belongs: pages hand all three on. */
export const useForms = () => {
  const { data, formType = 1, partyBuildingType = 1 } = usePageQuery<{ data: FormTemplate; formType: number; partyBuildingType: number }>()
  // A formType that comes as the text '2' becomes 2 here, while partyBuildingType goes on as it
  // came.
  const type = Number(formType)
  return { template: data, place: () => ({ ...here(), partyBuildingType, type }), passed: { formType: type, partyBuildingType } }
}

export const madeBy = ({ creatorName, createTime }: Pick<FormTemplate, 'creatorName' | 'createTime'>) => `${creatorName} . ${createTime}`
