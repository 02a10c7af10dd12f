import { z } from 'zod'

/** What the requests of `loginApi` take. */
export const loginBodies = {
  getToken: z.object({
    mobile: z.string().length(11, '手机号码格式错误'),
    code: z.string().min(1, '请输入合法的验证码').max(200),
    ticket: z.string().nullish(),
    clientId: z.string().max(200).nullish(),
    platform: z.number().nullish(),
    /** A tab in the browser, not the app on the home screen. */
    inTab: z.boolean().nullish(),
  }),
}
