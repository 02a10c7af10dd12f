import { randomBytes, randomInt, timingSafeEqual } from 'node:crypto'
import { loginApi } from '~/model/api'
import { loginBodies } from '~/model/bodies/login'
import { isMobile } from '~/model/rules/mobileNumbers'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import type { RateLimit } from '../../core/requests/rateLimits'
import { networkOf } from '../../core/requests/knownNetworks'
import { refuse } from '../../core/refusal'
import { codesOfItsOwn, codesToNewcomers, loginTries, triesPerCode } from './loginTries'

const minute = 60_000
const day = 24 * 60 * minute

interface Ticket {
  mobile: string
  code: string
  until: number
  tries: number
}

/** Codes that people log in with: who gets one, how often, and what counts as right. */
export const serveSmsCodes = ({ office, serve }: FeatureContext) => {
  const { accounts } = office.staff
  const { use, check, count, forgive, isReached } = office.rateLimits
  const isUsedUp = ([key, times]: RateLimit) => isReached(key, times)
  const { knownNetworks } = office
  const tickets = new Map<string, Ticket>()
  const passesTicket = (id: string, mobile: string, code: string, { from }: { from: string }) => {
    const ticket = tickets.get(id)
    if (!ticket || ticket.mobile !== mobile || ticket.until < Date.now()) return refuse('验证码已过期，请重新获取')
    const [here, anywhere] = [loginTries.wrongCodes(mobile, from), loginTries.wrongCodesAnywhere(mobile)]
    const [network] = loginTries.wrongCodesFrom(from)
    check(here)
    const [given, right] = [Buffer.from(code), Buffer.from(ticket.code)]
    if (given.length === right.length && timingSafeEqual(given, right)) {
      for (const [other, it] of tickets) if (it.mobile === mobile && it.code === ticket.code) tickets.delete(other)
      // Hundreds of colleagues mistype theirs on a first morning, and ask for another one.
      return forgive(network, here[0])
    }
    count(day, here[0], anywhere[0], network)
    const tries = isUsedUp(anywhere) ? triesPerCode.afterManyWrong : triesPerCode.usually
    if (++ticket.tries < tries) refuse('验证码错误')
    tickets.delete(id)
    refuse('验证码错误次数过多，请重新获取')
  }
  /** The operator reads it once a day. */
  const tell = ([key, most]: RateLimit, text: string) => {
    const said = `SMS: ${most} ${text}`
    if (!isReached(key, most) || isReached(said, 1)) return
    count(day, said)
    console.warn(said)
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
        `login codes went to unknown numbers ${what}. Other unknown numbers get none until that time is over; staff are not affected. On a day when many colleagues join, set SMS_NEWCOMERS to how many they are and restart.`,
      )
    return [hourly, daily]
  }
  const checkNetwork = (from: string) => {
    const wrong = loginTries[knownNetworks.isOffice(from) ? 'wrongCodesAtOffice' : 'wrongCodesFrom'](from)
    tell(
      wrong,
      `wrong login codes were typed in the network ${from.replace(/(:0)+$/, '')} within 24 hours. Whoever hasn't logged in there before gets none there until that time is over; by mobile data they do.`,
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
        const isKnown = knownNetworks.isKnown(account?.id, from)
        if (!isKnown) checkNetwork(from)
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
        tickets.set(id, { mobile, code, until: Date.now() + 5 * minute, tries: 0 })
        return done('验证码已发送', id)
      },
    },
  })
  return { passesTicket }
}
export type SmsCodes = ReturnType<typeof serveSmsCodes>
