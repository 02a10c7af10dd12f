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
const onlyAtWork = '该号码今日验证码过多，请在公司网络登录'
const enoughWrongPasswords = '该账号今日密码错误次数过多，请用验证码登录'

/** `from`: a network. Whoever guesses or asks too often uses up what is counted there, and locks out nobody elsewhere. */
export const loginTries = {
  wrongCodes: (mobile, from) => [`wrong codes ${mobile} ${from}`, 20, day, enoughWrongCodes],
  wrongCodesAnywhere: mobile => [`wrong codes ${mobile}`, 20, day, enoughWrongCodes],
  wrongCodesFrom: from => [`wrong codes from ${from}`, 300, day, enoughFromHere],
  wrongCodesAtOffice: from => [`wrong codes from ${from}`, 1000, day, enoughFromHere],
  wrongPasswords: (mobile, from) => [`wrong words ${mobile} ${from}`, 10, 10 * minute, loginsTooOften],
  wrongPasswordsFrom: from => [`wrong words from ${from}`, 1000, 10 * minute, loginsTooOften],
  /** In networks where its owner hasn't logged in. */
  wrongPasswordsOfStrangers: mobile => [`wrong words ${mobile}`, 1000, day, enoughWrongPasswords],

  codeJustSent: mobile => [`sms ${mobile}`, 1, codeWaits.atOffice, '验证码已发送，请稍后再试'],
  codes: (mobile, from) => [`sms ${mobile} ${from}`, 10, day, enoughCodes],
  codesAnywhere: mobile => [`sms day ${mobile}`, 15, day, enoughCodes],
} satisfies Record<string, (...about: string[]) => RateLimit>

/**
 * Whoever has thousands of networks has as many tries. From so many on for one number, only those networks count where its
 * owner or a colleague has logged in; from twice as many on only the owner's, since a colleague can log in anywhere.
 */
export const fromEverywhere = {
  wrongCodes: mobile => [loginTries.wrongCodesAnywhere(mobile)[0], 1000, day, onlyAtWork],
  codes: mobile => [`sms from everywhere ${mobile}`, 50, day, onlyAtWork],
} satisfies Record<string, (mobile: string) => RateLimit>

/** Of its codes, each network gets so many a day for a number whatever others have asked for. */
export const codesOfItsOwn = 5

/** `afterManyWrong`: once `wrongCodesAnywhere` is reached. */
export const triesPerCode = { usually: 5, afterManyWrong: 1 }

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
