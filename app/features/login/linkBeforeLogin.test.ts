/*
 * Follows a link through login and the choice of a company, and checks the stack of open pages at
 * the end. The real pages and session modules run on stubbed browser globals, so they are imported
 * only after the stubs are in place. The second half starts again with the choice page itself as
 * the link.
 */
import { createSSRApp } from 'vue'
import { renderToString } from 'vue/server-renderer'
import { expect, test, vi } from 'vitest'
import type { LoginReply, OrganizationRecord } from '~/model/records/people'
import { phoneStorage } from '~/tests/phoneStorage'

/**
 * Set when the mocked component is rendered; calling it afterwards stands for a tap on a company.
 */
let choose: (organization: OrganizationRecord) => Promise<unknown>
vi.mock('~/app/features/contacts/organizations/OwnOrganizations.vue', () => ({
  default: { props: ['choose'], setup: (props: { choose: typeof choose }) => ((choose = props.choose), () => '') },
}))
vi.mock('~/app/common/refreshToken', () => ({ refreshToken: async () => ({ code: 0, data: { roles: [] } }) }))
vi.mock('~/app/frame/dialogs', () => ({ toast() {} }))
vi.mock('~/app/frame/history', () => ({ listen() {}, resume() {}, begin() {}, push() {}, place: () => 0 }))

test('a link opened before the login opens once a company is chosen, and never again when that is changed', async () => {
  vi.stubGlobal('localStorage', phoneStorage())
  vi.stubGlobal('sessionStorage', phoneStorage())
  vi.stubGlobal('location', new URL('https://office.example/patrols'))
  vi.stubGlobal('window', {})
  vi.stubGlobal('addEventListener', () => {})
  vi.stubGlobal('getSelection', () => null)
  const { describePages, relaunch, stack, startPages } = await import('~/app/frame/pages')
  const { lastUser, loggedIn, switched } = await import('~/app/common/session')
  const { lasting } = await import('~/app/frame/storage')
  const { choice, home } = await import('./chooseCompany')
  const { default: ChooseCompanyPage } = await import('~/app/features/contacts/organizations/ChooseCompanyPage.vue')
  const login = '/pages/login/login'
  const paths = [login, choice, home, '/patrols']
  // Only home is a tab page, the one that the others are stacked on.
  const page = (path: string) => ({ path, title: '', background: '', light: false, isTabBar: path === home })
  describePages(
    Object.fromEntries(paths.map(path => [path, page(path)])),
    Object.fromEntries(paths.map(path => [path, async () => ({ default: {} })])),
    {},
  )
  const open = () => stack.map(({ route }) => route.path)

  await startPages(login, home, { maySkip: false, read: () => ({}), write: () => '' })
  // User 2 was here last and user 1 logs in, which loggedIn answers with true.
  lasting.set(lastUser, 2)
  expect(loggedIn({ userId: 1 } as LoginReply), 'somebody else was here before').toBe(true)
  await relaunch(choice)
  // Rendering to a string runs the setup functions without a DOM, which is enough to catch choose.
  await renderToString(createSSRApp(ChooseCompanyPage))
  await choose({ id: 1 } as OrganizationRecord)
  expect(open()).toEqual([home, '/patrols'])
  // The link was used up by the first choice, so a change of company leaves home alone.
  await switched({ roles: [], userId: 1 }, 2)
  expect(open()).toEqual([home])

  // Bookmarked while they chose.
  vi.stubGlobal('location', new URL(choice, 'https://office.example'))
  await startPages(login, home, { maySkip: false, read: () => ({}), write: () => '' })
  await relaunch(choice)
  // Still the function from the first rendering. The choice page must not open again on top of
  // home.
  await choose({ id: 1 } as OrganizationRecord)
  expect(open()).toEqual([home])
})
