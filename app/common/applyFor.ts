import { kindOf } from '~/model/rules/applicationForms'
import { type Addresses, openPage } from '~/app/frame/pages'

const address = '/subpkg1/pages/applyFor/applyFor'

/** The form of one kind, for pages where people look for it. */
export const applyFor = (type: number, more: Omit<Addresses[typeof address], 'item'> = {}) => {
  const { category: jobCategory, name } = kindOf(type)!
  return openPage(address, { item: { jobCategory, applicationType: type, name }, ...more })
}
