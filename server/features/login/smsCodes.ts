import { randomBytes, randomInt, timingSafeEqual } from 'node:crypto'
import { loginApi } from '~/model/api'
import { loginBodies } from '~/model/bodies/login'
import { isMobile } from '~/model/rules/mobileNumbers'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import type { RateLimit } from '../../core/requests/rateLimits'
import { networkOf } from '../../core/requests/knownNetworks'
import { refuse } from '../../core/refusal'
import type { Stored } from '../../core/data/records'
import type { Account } from '../../core/people/staff'
import { codesOfItsOwn, codesToNewcomers, fromEverywhere, furtherCodes, loginTries, triesPerCode } from './loginTries'

const minute = 60_000
const day = 24 * 60 * minute
const nameOf = (network: string) => network.replace(/(:0)+$/, '')

interface Ticket {
  mobile: string
  code: string
  until: number
  tries: number
}

/** Who logs in, and in which network. */
interface Comer {
  mobile: string
  /** Newcomers have none yet. */
  account: Stored<Account> | undefined
  from: string
}

/** Codes that people log in with: who gets one, how often, and what counts as right. */
export const serveSmsCodes = ({ office, serve }: FeatureContext) => {
  const { accounts, worksHere } = office.staff
  const { use, add, check, count, forgive, isReached, tell } = office.rateLimits
  const isUsedUp = ([key, times]: RateLimit) => isReached(key, times)
  const { knownNetworks } = office
  const tickets = new Map<string, Ticket>()
  const checkNumber = ({ account, from }: Comer, ...limits: RateLimit[]) => {
    if (!limits.some(isUsedUp) || knownNetworks.isKnown(account?.id, from)) return
    const isOffice = knownNetworks.isOffice(from)
    for (const [key, most, span, text] of limits) check([key, isOffice ? 2 * most : most, span, text])
  }
  /** The operator reads whose number it is. */
  const tellOfNumber = ({ mobile, account }: Comer) => {
    const whose = account?.name ? `${account.name} (${mobile})` : mobile
    const since = `within 24 hours. Until that time is over it gets codes only in networks where its owner or a colleague has logged in.`
    tell(fromEverywhere.wrongCodes(mobile), most => `SMS: ${most} wrong login codes were typed for ${whose} ${since}`)
    tell(fromEverywhere.codes(mobile), most => `SMS: ${most} login codes went to ${whose} ${since}`)
  }

  const passesTicket = (id: string, code: string, comer: Comer) => {
    const { mobile, account, from } = comer
    const ticket = tickets.get(id)
    if (!ticket || ticket.mobile !== mobile || ticket.until < Date.now()) return refuse('验证码已过期，请重新获取')
    const [here, anywhere] = [loginTries.wrongCodes(mobile, from), loginTries.wrongCodesAnywhere(mobile)]
    const [network] = loginTries.wrongCodesFrom(from)
    check(here)
    checkNumber(comer, fromEverywhere.wrongCodes(mobile))
    const [given, right] = [Buffer.from(code), Buffer.from(ticket.code)]
    if (given.length === right.length && timingSafeEqual(given, right)) {
      for (const [other, it] of tickets) if (it.mobile === mobile && it.code === ticket.code) tickets.delete(other)
      // Who shares a desk logs in all day. Strangers would have their own phones ring at the company's cost.
      const [asked] = loginTries.codes(mobile, from)
      if (account && worksHere(account.id)) forgive(asked, asked)
      // Hundreds of colleagues mistype theirs on a first morning, and ask for another one.
      return forgive(network, here[0])
    }
    count(day, here[0], anywhere[0], network)
    tellOfNumber(comer)
    const tries = isUsedUp(anywhere) ? triesPerCode.afterManyWrong : triesPerCode.usually
    if (++ticket.tries < tries) refuse('验证码错误')
    tickets.delete(id)
    refuse('验证码错误次数过多，请重新获取')
  }
  const newcomers = (from: string): RateLimit[] => {
    const isOffice = knownNetworks.isOffice(from)
    const { hourly, daily } = codesToNewcomers(from, { isOffice, expected: office.settings.newcomers })
    for (const [limit, what] of [
      [hourly, 'from one network within an hour'],
      [daily, 'within 24 hours'],
    ] as const)
      tell(
        limit,
        most =>
          `SMS: ${most} login codes went to unknown numbers ${what}. Other unknown numbers get none until that time is over; staff are not affected. On a day when many colleagues join, set SMS_NEWCOMERS to how many they are and restart.`,
      )
    return [hourly, daily]
  }
  const checkNetwork = (from: string) => {
    const wrong = loginTries[knownNetworks.isOffice(from) ? 'wrongCodesAtOffice' : 'wrongCodesFrom'](from)
    tell(
      wrong,
      most =>
        `SMS: ${most} wrong login codes were typed in the network ${nameOf(from)} within 24 hours. Whoever hasn't logged in there before gets none there until that time is over; by mobile data they do.`,
    )
    check(wrong)
  }

  serve(loginApi, loginBodies, {
    getMobile: {
      open: true,
      slow: true,
      async run({ query, address }) {
        const mobile = query.mobile ?? ''
        if (!isMobile(mobile)) refuse('手机号码格式错误')
        const from = networkOf(address)
        const account = accounts.first({ mobile })
        const comer = { mobile, account, from }
        const isKnown = knownNetworks.isKnown(account?.id, from)
        if (!isKnown) checkNetwork(from)
        checkNumber(comer, fromEverywhere.wrongCodes(mobile), fromEverywhere.codes(mobile))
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
        const takeBack = use(...(account ? [] : newcomers(from)), justSent, own, ...(isFree ? [] : [all]))
        const code = String(randomInt(1_000_000)).padStart(6, '0')
        for (const [old, ticket] of tickets) if (ticket.until < Date.now()) tickets.delete(old)
        try {
          await office.sms.send(mobile, code, `您的验证码是${code}，5分钟内有效。`)
        } catch (error) {
          console.error('SMS:', error)
          takeBack()
          refuse('短信发送失败，请稍后再试')
        }
        add(fromEverywhere.codes(mobile))
        tellOfNumber(comer)
        if (account && isReached(fromEverywhere.codes(mobile)[0], 3)) add(furtherCodes)
        tell(
          furtherCodes,
          most =>
            `SMS: within 24 hours ${most} login codes went to people who had got two already, the last one asked for in the network ${nameOf(from)}. If nobody works there, keep it out by the firewall.`,
        )
        tickets.set(id, { mobile, code, until: Date.now() + 5 * minute, tries: 0 })
        return done('验证码已发送', id)
      },
    },
  })
  return { passesTicket }
}
export type SmsCodes = ReturnType<typeof serveSmsCodes>
