import type { Id } from '~/model/api/service'
import type { AddressBookNode } from '~/model/records/people'
import type { NoQuery } from '~/app/frame/pages'
import type { PagesOf } from '~/app/pages'

interface Queries {
  '/subpkg2/pages/addressBook/inviteOrganization': NoQuery
  '/subpkg2/pages/addressBook/inviteDepartment': { title: string; count?: number; id?: Id; data?: AddressBookNode[] }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

export default {
  '/subpkg2/pages/addressBook/inviteOrganization': ['', () => import('./InviteOrganizationPage.vue')],
  '/subpkg2/pages/addressBook/inviteDepartment': ['', () => import('./InviteDepartmentPage.vue')],
} satisfies PagesOf<Queries>
