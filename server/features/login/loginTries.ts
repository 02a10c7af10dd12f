import { codeWaits } from '~/model/rules/mobileNumbers'
import type { RateLimit } from '../../core/requests/rateLimits'

const minute = 60_000
const hour = 60 * minute
const day = 24 * hour

const loginsTooOften = '登录过于频繁，请稍后再试'
const codesTooOften = '获取验证码过于频繁，请稍后再试'
const enoughCodes = '今日获取验证码次数过多，请改用移动数据或明天再试'
const enoughWrongCodes = '今日验证码错误次数过多，请改用移动数据或明天再试'
const enoughFromHere = '此网络今日验证码错误过多，请改用移动数据或明天再试'
const oneInAWhile = '该号码今日验证码过多，请十分钟后再试'
const enoughWrongPasswords = '该账号今日密码错误次数过多，请用验证码登录'

/** `from`: a network. Whoever guesses or asks too often uses up what is counted there, and locks out nobody elsewhere. */
export const loginTries = {
  wrongCodes: (mobile, from) => [`wrong codes ${mobile} ${from}`, 20, day, enoughWrongCodes],
  /**
   * Of all numbers together, in networks where their owners haven't logged in: whoever has thousands of networks and numbers
   * has as many tries. Beyond it nobody is refused, but only codes with letters count there.
   */
  wrongCodesOfStrangers: () => ['wrong codes of strangers', 1000, day, ''],
  wrongCodesFrom: from => [`wrong codes from ${from}`, 300, day, enoughFromHere],
  wrongCodesAtOffice: from => [`wrong codes from ${from}`, 1000, day, enoughFromHere],
  wrongPasswords: (mobile, from) => [`wrong words ${mobile} ${from}`, 10, 10 * minute, loginsTooOften],
  wrongPasswordsFrom: from => [`wrong words from ${from}`, 1000, 10 * minute, loginsTooOften],
  /** In networks where its owner hasn't logged in. */
  wrongPasswordsOfStrangers: mobile => [`wrong words ${mobile}`, 1000, day, enoughWrongPasswords],

  codeJustSent: (mobile, kind) => [`sms ${mobile} ${kind}`, 1, codeWaits.atOffice, '验证码已发送，请稍后再试'],
  codes: (mobile, from) => [`sms ${mobile} ${from}`, 10, day, enoughCodes],
  codesAnywhere: mobile => [`sms day ${mobile}`, 15, day, enoughCodes],
  codesEverywhere: mobile => [`sms from everywhere ${mobile}`, 50, day, oneInAWhile],
  /** Once those of a day are used up: so others who ask for them lock nobody out. */
  codesInAWhile: (mobile, where) => [`sms in a while ${mobile} ${where}`, 1, 10 * minute, oneInAWhile],
} satisfies Record<string, (...about: string[]) => RateLimit>

/** Of its codes, each network gets so many a day for a number whatever others have asked for. */
export const codesOfItsOwn = 5

export const triesPerCode = 5

/** Codes to numbers that nobody knows cost the company money: on its first morning all its people, elsewhere some. */
export const codesToNewcomers = (
  from: string,
  { isOffice, expected = 0 }: { isOffice: boolean; expected?: number },
): { hourly: RateLimit; daily: RateLimit } => ({
  hourly: [`sms from ${from}`, Math.max(isOffice ? 600 : 30, expected), hour, codesTooOften],
  daily: isOffice
    ? [`sms day from ${from}`, Math.max(5000, expected), day, codesTooOften]
    : ['sms to strangers', Math.max(500, expected), day, codesTooOften],
})

/** Beyond the second on one day for a number: few people need more, however many work here. */
export const furtherCodes: RateLimit = ['sms to staff', 100, day, '']
