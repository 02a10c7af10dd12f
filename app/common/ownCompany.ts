import { storage } from '~/app/frame/storage'
import { onPageShow } from '~/app/frame/pageEvents'
import { usePage } from '~/app/frame/pages'
import { onChanged } from './onChanged'

/** Whoever works for several companies reads of which one a page tells; for all others it is clear. */
export const companyToName = () => {
  const own = storage.get('Organizing')
  return own?.isOneOfSeveral ? own.name : undefined
}

/** Names it under the page's title. */
export const nameCompany = () => {
  const { bar } = usePage()
  const name = () => (bar.under = companyToName())
  onPageShow(name)
  onChanged('roles', name)
}
