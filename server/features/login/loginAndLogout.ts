import { loginApi } from '~/model/api'
import { loginBodies } from '~/model/bodies/login'
import type { UserId } from '~/model/records/ids'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { networkOf } from '../../core/requests/knownNetworks'
import { codes, isDiskFull, refuse } from '../../core/refusal'
import type { Stored } from '../../core/data/records'
import { isPassword } from '../../core/people/passwords'
import type { Account } from '../../core/people/staff'
import { loginTries } from './loginTries'
import type { SmsCodes } from './smsCodes'

/** Logging in by code or password, going on for another company, and logging out. */
export const serveLogin = ({ office, serve }: FeatureContext, { passesTicket }: SmsCodes) => {
  const { accounts } = office.staff
  const { use, tell } = office.rateLimits
  const { knownNetworks } = office
  /** On a full disk people still get in: somebody has to make room. */
  const unlessFull = <T>(write: () => T, otherwise: () => T): T => {
    try {
      return office.atomic(write)
    } catch (error) {
      if (!isDiskFull(error)) throw error
      return otherwise()
    }
  }
  const passesWord = async (
    mobile: string,
    word: string,
    { from, account }: { from: string; account: Stored<Account> | undefined },
  ) => {
    // A guest in the building's network locks out nobody who is at home there.
    const ofNumber = loginTries.wrongPasswordsOfStrangers(mobile)
    const others = knownNetworks.isKnown(account?.id, from) ? [] : [loginTries.wrongPasswordsFrom(from), ofNumber]
    const forgive = use(...others, loginTries.wrongPasswords(mobile, from))
    const isRight = await isPassword(word, account?.password, from)
    if (isRight) return forgive()
    if (account)
      tell(
        ofNumber,
        most =>
          `${most} wrong passwords were typed for ${account.name} (${mobile}) within 24 hours. Until that time is over its owner logs in by SMS code, or where they have logged in before.`,
      )
    refuse('账号或密码错误')
  }
  const imToken = (
    userId: UserId,
    clientId: string | null | undefined,
    platform: number | null | undefined,
    login: { since: number; inTab: boolean },
  ) =>
    unlessFull(
      () => office.im.tokens.issue(userId, clientId ?? '', platform ?? 0, login),
      () => office.im.tokens.issueUnwritten(userId, clientId ?? '', platform ?? 0, login),
    )

  serve(loginApi, loginBodies, {
    getToken: {
      open: true,
      slow: true,
      run: async ({ body, address }) => {
        const { mobile, code, ticket } = body
        const from = networkOf(address)
        let account = accounts.first({ mobile })
        if (ticket) passesTicket(ticket, code, { mobile, account, from })
        else await passesWord(mobile, code, { from, account })
        // Whoever proves a new number by SMS gets an account, still without an organization.
        account ??= office.atomic(() => office.staff.addAccount({ mobile }))
        if (account.state === 'disabled') refuse('账号已被禁用', codes.disabled)

        const session = { userId: account.id, organizationId: null, deviceToken: null, clientId: body.clientId ?? null }
        const token = unlessFull(
          () => {
            knownNetworks.came(account.id, from)
            return office.sessions.open(session)
          },
          () => office.sessions.openUnwritten(session),
        )
        return done('登录成功', {
          token,
          roles: office.staff.rolesOf(account.id),
          userId: account.id,
          isRealName: account.isRealName,
          ifBelongToEnterprise: office.staff.worksHere(account.id),
          imLoginResponse: {
            userId: account.imId,
            token: imToken(account.id, body.clientId, body.platform, {
              since: office.sessions.find(token)!.since,
              inTab: !!body.inTab,
            }),
          },
        })
      },
    },

    refreshToken: {
      anybody: true,
      slow: true,
      run({ token, user, query, session, belongs }) {
        const organizationId = query.organizationId ? belongs(query.organizationId) : session.organizationId
        const notice = query.joinMessageId ? office.notices.get(user.id, query.joinMessageId) : undefined
        if (notice)
          unlessFull(
            () => office.notices.amend(notice, { ifJoinOrganization: 1 }),
            () => {},
          )
        const deviceToken = query.deviceToken ?? session.deviceToken
        // Asked again for its roles alone, a phone keeps its token: other requests of it may be on their way.
        const isSame = organizationId === session.organizationId && deviceToken === session.deviceToken
        const organization = office.staff.organizations.get(organizationId)
        return {
          // Requests name their organization themselves.
          token: isSame
            ? token
            : unlessFull(
                () => office.sessions.renew(token, { organizationId, deviceToken }),
                () => token,
              ),
          roles: office.staff.rolesOf(user.id, organizationId ?? undefined),
          userId: user.id,
          // It may have another name by now.
          organization: organization && {
            ...organization,
            isOneOfSeveral: office.staff.organizationsOf(user.id).length > 1,
          },
        }
      },
    },

    quitlogin: {
      anybody: true,
      run({ token, session }) {
        office.sessions.end(token)
        office.im.end(session.userId, session.clientId ?? '')
        return done('退出成功')
      },
    },

    getImtoken: {
      anybody: true,
      slow: true,
      run({ user, query, token, session }) {
        const clientId = session.clientId ?? query.clientId ?? ''
        if (session.clientId === null)
          unlessFull(
            () => office.sessions.bind(token, clientId),
            () => {},
          )
        const login = { since: session.since, inTab: query.inTab === 'true' }
        return { token: imToken(user.id, clientId, Number(query.platform) || 0, login) }
      },
    },
  })
}
