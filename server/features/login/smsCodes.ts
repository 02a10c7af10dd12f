import { randomBytes, randomInt, timingSafeEqual } from 'node:crypto'
import { loginApi } from '~/model/api'
import { loginBodies } from '~/model/bodies/login'
import { codeLetters, loginTicket, readCode } from '~/model/rules/loginCodes'
import { codeLasts, isMobile } from '~/model/rules/mobileNumbers'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import type { RateLimit } from '../../core/requests/rateLimits'
import { networkOf } from '../../core/requests/knownNetworks'
import { refuse } from '../../core/refusal'
import type { Stored } from '../../core/data/records'
import type { Account } from '../../core/people/staff'
import { codesOfItsOwn, codesToNewcomers, furtherCodes, loginTries, triesPerCode } from './loginTries'

const minute = 60_000
const day = 24 * 60 * minute
const nameOf = (network: string) => network.replace(/(:0)+$/, '')

/** One that was sent. */
interface Code {
  text: string
  hasLetters: boolean
  until: number
  /** The wrong tries with each. */
  tickets: Map<string, number>
  /** Where it was asked for. */
  networks: Set<string>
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
  const { use, add, check, count, forgive, isReached, isTold, tell } = office.rateLimits
  const isUsedUp = ([key, times]: RateLimit) => isReached(key, times)
  const { knownNetworks } = office
  const strangers = loginTries.wrongCodesOfStrangers()
  /** By number. */
  const sent = new Map<string, Code[]>()
  const holding = (mobile: string) => (sent.get(mobile) ?? []).filter(({ until }) => until > Date.now())
  const keep = (mobile: string, code: Code) => {
    const all = [...holding(mobile), code]
    sent.delete(mobile)
    // The oldest stand first.
    for (const number of sent.keys()) {
      if (holding(number).length) break
      sent.delete(number)
    }
    sent.set(mobile, all)
  }
  const newTicket = (code: Code, from: string) => {
    code.networks.add(from)
    const ticket = loginTicket(randomBytes(18).toString('base64url'), code.hasLetters)
    code.tickets.set(ticket, 0)
    return ticket
  }
  const newCode = (hasLetters: boolean): Code => ({
    text: hasLetters
      ? Array.from({ length: 6 }, () => codeLetters[randomInt(codeLetters.length)]).join('')
      : String(randomInt(1_000_000)).padStart(6, '0'),
    hasLetters,
    until: Date.now() + codeLasts,
    tickets: new Map(),
    networks: new Set(),
  })

  const passesTicket = (ticket: string, typed: string, { mobile, account, from }: Comer) => {
    const isKnown = knownNetworks.isKnown(account?.id, from)
    const counting = holding(mobile).filter(({ hasLetters }) => hasLetters || isKnown || !isTold(strangers))
    const code = counting.find(({ tickets }) => tickets.has(ticket))
    if (!code) return refuse('验证码已过期，请重新获取')
    const here = loginTries.wrongCodes(mobile, from)
    const [network] = loginTries.wrongCodesFrom(from)
    check(here)
    const given = Buffer.from(readCode(typed))
    const isGiven = ({ text }: Code) => given.length === text.length && timingSafeEqual(given, Buffer.from(text))
    // An SMS may arrive after the next one was asked for.
    const tried = counting.filter(it => it === code || it.networks.has(from))
    const right = tried.find(isGiven)
    if (right) {
      right.until = 0
      // Who shares a desk logs in all day. Strangers would have their own phones ring at the company's cost.
      const [asked] = loginTries.codes(mobile, from)
      if (account && worksHere(account.id)) forgive(asked, asked)
      // Hundreds of colleagues mistype theirs on a first morning, and ask for another one.
      for (const key of [network, strangers[0]]) forgive(key, here[0])
      return
    }
    const keys = [here[0], network, ...(isKnown || isTold(strangers) ? [] : [strangers[0]])]
    // Each code that was tried counts: whoever has more of them sent guesses none more easily.
    count(day, ...tried.flatMap(() => keys))
    tell(
      strangers,
      most =>
        `SMS: ${most} wrong login codes were typed within 24 hours where the owners of their numbers haven't logged in before: somebody may be guessing. For the next 24 hours codes have letters there, too. Nobody is kept out.`,
    )
    const tries = code.tickets.get(ticket)! + 1
    code.tickets.set(ticket, tries)
    if (tries < triesPerCode) refuse('验证码错误')
    code.tickets.delete(ticket)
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
        const isKnown = knownNetworks.isKnown(account?.id, from)
        if (!isKnown) checkNetwork(from)
        const withLetters = !isKnown && isTold(strangers)
        const justSent = loginTries.codeJustSent(mobile, withLetters ? 'letters' : 'digits')
        const own = loginTries.codes(mobile, from)
        const all = loginTries.codesAnywhere(mobile)
        const everywhere = loginTries.codesEverywhere(mobile)
        // Others who ask for codes all day keep no owner out: each network has some of its own.
        const isFree = isKnown || (!!account && !isReached(own[0], codesOfItsOwn))
        // Nor in both of their ways at once.
        const isSpent = isUsedUp(isKnown ? own : everywhere)
        const limits = [...(isKnown && isSpent ? [] : [own]), ...(isFree ? [] : [all])]
        // Somebody else may have asked just before: the code that the owner reads counts for them.
        const last =
          account &&
          (isSpent || [justSent, ...limits].some(isUsedUp)) &&
          holding(mobile).findLast(({ hasLetters }) => hasLetters === withLetters)
        if (last) {
          if (!(isKnown && isSpent)) use(own)
          return done('验证码已发送', newTicket(last, from))
        }
        const inAWhile = loginTries.codesInAWhile(mobile, isKnown ? from : 'elsewhere')
        const takeBack = use(...(account ? [] : newcomers(from)), justSent, ...limits, ...(isSpent ? [inAWhile] : []))
        const code = newCode(withLetters)
        keep(mobile, code)
        try {
          await office.sms.send(mobile, code.text, `您的验证码是${code.text}，5分钟内有效。`)
        } catch (error) {
          console.error('SMS:', error)
          code.until = 0
          takeBack()
          refuse('短信发送失败，请稍后再试')
        }
        add(everywhere)
        tell(
          everywhere,
          most =>
            `SMS: ${most} login codes went to ${account?.name ? `${account.name} (${mobile})` : mobile} within 24 hours. Until that time is over it gets one each ten minutes where its owner hasn't logged in before.`,
        )
        if (account && isReached(everywhere[0], 3)) add(furtherCodes)
        tell(
          furtherCodes,
          most =>
            `SMS: within 24 hours ${most} login codes went to people who had got two already, the last one asked for in the network ${nameOf(from)}. If nobody works there, keep it out by the firewall.`,
        )
        return done('验证码已发送', newTicket(code, from))
      },
    },
  })
  return { passesTicket }
}
export type SmsCodes = ReturnType<typeof serveSmsCodes>
