import { randomBytes, randomInt, timingSafeEqual } from 'node:crypto'
import { loginApi } from '~/model/api'
import { loginBodies } from '~/model/bodies/login'
import type { UserId } from '~/model/records/ids'
import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { done } from '../../core/requests/replies'
import type { RateLimit } from '../../core/requests/rateLimits'
import { networkOf } from '../../core/requests/knownNetworks'
import { codes, refuse } from '../../core/refusal'
import type { Stored } from '../../core/data/records'
import { isPassword } from '../../core/people/passwords'
import type { Account } from '../../core/people/staff'
import { lockAccounts } from './closedAccounts'
import { codesOfItsOwn, loginTries, newcomersAtOffice, newcomersElsewhere, triesPerCode } from './loginTries'

const minute = 60_000
const day = 24 * 60 * minute
const mobilePhone = /^1\d{10}$/

interface Ticket {
  mobile: string
  code: string
  until: number
  tries: number
  /** Takes back what mistyped codes count against their network. */
  forgive: (() => void)[]
}

export default ({ app, office, serve }: FeatureContext) => {
  const { accounts, organizationsOf } = office.staff
  const { use, check, add, count, isReached } = office.rateLimits
  const isUsedUp = ([key, times]: RateLimit) => isReached(key, times)
  const { knownNetworks } = office
  const tickets = new Map<string, Ticket>()
  /** On a full disk people still get in: somebody has to make room. */
  const unlessFull = <T>(write: () => T, otherwise: () => T): T => {
    try {
      return office.atomic(write)
    } catch (error) {
      if ((error as { code?: string }).code !== 'SQLITE_FULL') throw error
      return otherwise()
    }
  }

  const passesTicket = (id: string, mobile: string, code: string, { from }: { from: string }) => {
    const ticket = tickets.get(id)
    if (!ticket || ticket.mobile !== mobile || ticket.until < Date.now()) return refuse('验证码已过期，请重新获取')
    const [here, anywhere] = [loginTries.wrongCodes(mobile, from), loginTries.wrongCodesAnywhere(mobile)]
    check(here)
    const [given, right] = [Buffer.from(code), Buffer.from(ticket.code)]
    if (given.length === right.length && timingSafeEqual(given, right)) {
      for (const [other, it] of tickets) if (it.mobile === mobile && it.code === ticket.code) tickets.delete(other)
      // Hundreds of colleagues mistype theirs on a first morning.
      return ticket.forgive.forEach(undo => undo())
    }
    add(here, anywhere)
    ticket.forgive.push(add(loginTries.wrongCodesFrom(from)))
    const tries = isUsedUp(anywhere) ? triesPerCode.afterManyWrong : triesPerCode.usually
    if (++ticket.tries < tries) refuse('验证码错误')
    tickets.delete(id)
    refuse('验证码错误次数过多，请重新获取')
  }

  const passesWord = async (
    mobile: string,
    word: string,
    { from, account }: { from: string; account: Stored<Account> | undefined },
  ) => {
    // A guest in the building's network locks out nobody who is at home there.
    const others = knownNetworks.isKnown(account?.id, from) ? [] : [loginTries.wrongPasswordsFrom(from)]
    const forgive = use(...others, loginTries.wrongPasswords(mobile, from))
    if (!(await isPassword(word, account?.password, from))) refuse('账号或密码错误')
    forgive()
  }

  const newcomers = (from: string): RateLimit[] => {
    if (knownNetworks.isOffice(from)) return newcomersAtOffice(from)
    const { hourly, daily } = newcomersElsewhere(from, office.settings.newcomers)
    for (const [what, [key, most]] of Object.entries({
      'from one network within an hour': hourly,
      'within 24 hours': daily,
    }))
      if (isReached(key, most) && !isReached(`${what} is told`, 1)) {
        count(day, `${what} is told`)
        console.warn(
          `SMS: ${most} login codes went to unknown numbers ${what}. Other unknown numbers get none until that time is over; staff are not affected. On a day when many colleagues join by mobile data, set SMS_NEWCOMERS to how many they are and restart.`,
        )
      }
    return [hourly, daily]
  }

  serve(loginApi, loginBodies, {
    getMobile: {
      open: true,
      slow: true,
      async run({ query, address }) {
        const mobile = query.mobile ?? ''
        if (!mobilePhone.test(mobile)) refuse('手机号码格式错误')
        const from = networkOf(address)
        const account = accounts.first({ mobile })
        const isKnown = knownNetworks.isKnown(account?.id, from)
        if (!isKnown) check(loginTries.wrongCodesFrom(from))
        const justSent = loginTries.codeJustSent(mobile)
        const own = loginTries.codes(mobile, from)
        const all = loginTries.codesAnywhere(mobile)
        // Others who ask for codes all day keep no owner out: each network has some of its own.
        const isFree = isKnown || (!!account && !isReached(own[0], codesOfItsOwn))
        const id = randomBytes(18).toString('base64url')
        // Somebody else may have asked just before: the code that the owner reads counts for them.
        const isOver = isUsedUp(justSent) || (!isFree && isUsedUp(all))
        const sent =
          account &&
          isOver &&
          [...tickets.values()].findLast(ticket => ticket.mobile === mobile && ticket.until > Date.now())
        if (sent) {
          use(own)
          tickets.set(id, { ...sent, tries: 0 })
          return done('验证码已发送', id)
        }
        const forgive = use(...(account ? [] : newcomers(from)), justSent, own, ...(isFree ? [] : [all]))
        const code = String(randomInt(1_000_000)).padStart(6, '0')
        for (const [old, ticket] of tickets) if (ticket.until < Date.now()) tickets.delete(old)
        try {
          await office.sms.send(mobile, code)
        } catch (error) {
          console.error('SMS:', error)
          forgive()
          refuse('短信发送失败，请稍后再试')
        }
        tickets.set(id, { mobile, code, until: Date.now() + 5 * minute, tries: 0, forgive: [] })
        return done('验证码已发送', id)
      },
    },

    getToken: {
      open: true,
      slow: true,
      run: async ({ body, address }) => {
        const { mobile, code, ticket } = body
        const from = networkOf(address)
        let account = accounts.first({ mobile })
        if (ticket) passesTicket(ticket, mobile, code, { from })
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
          ifBelongToEnterprise: organizationsOf(account.id).length > 0,
          imLoginResponse: { userId: account.imId, token: imToken(account.id, body.clientId, body.platform) },
        })
      },
    },

    refreshToken: {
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
          organization: office.staff.organizations.get(organizationId),
        }
      },
    },

    quitlogin({ token, session }) {
      office.sessions.end(token)
      office.after(() => office.im.end(session.userId, session.clientId ?? ''))
      return done('退出成功')
    },

    getImtoken: {
      slow: true,
      run({ user, query, token, session }) {
        const clientId = session.clientId ?? query.clientId ?? ''
        if (session.clientId === null)
          unlessFull(
            () => office.sessions.bind(token, clientId),
            () => {},
          )
        return { token: imToken(user.id, clientId, Number(query.platform) || 0, { since: session.since }) }
      },
    },
  })

  // Once all rooms are open: each has something to do when somebody can't come any more.
  app.addHook('onReady', async () => office.atomic(() => lockAccounts(office, office.settings.locked)))

  office.scheduledJobs.at('ended sessions', {
    ends: true,
    run(span) {
      if (!daysAt('03:00', span).length) return
      office.sessions.dropEnded()
      knownNetworks.dropOld()
      office.repeatedRequests.dropOld()
      office.im.tokens.dropEnded()
    },
  })

  const imToken = (
    userId: UserId,
    clientId?: string | null,
    platform?: number | null,
    { since }: { since?: number } = {},
  ) =>
    unlessFull(
      () => office.im.tokens.issue(userId, clientId ?? '', platform ?? 0, { since }),
      () => office.im.tokens.issueUnwritten(userId, clientId ?? '', platform ?? 0),
    )
}
