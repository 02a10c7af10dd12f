import type { Settings } from '../settings'

export interface SmsSender {
  send(mobile: string, code: string): Promise<void>
}

/** With no provider set, the operator reads the code on the server's terminal. */
export const smsSender = (settings: Settings): SmsSender =>
  settings.sms
    ? {
        async send(mobile, code) {
          const { url, key } = settings.sms!
          const reply = await fetch(url, {
            method: 'POST',
            headers: { 'content-type': 'application/json', ...(key ? { authorization: `Bearer ${key}` } : {}) },
            body: JSON.stringify({ mobile, code, text: `您的验证码是${code}，5分钟内有效。` }),
            signal: AbortSignal.timeout(10_000),
          })
          if (!reply.ok) throw new Error(`SMS provider answered ${reply.status}`)
        },
      }
    : { send: async (mobile, code) => console.log(`SMS ${mobile}: ${code}`) }
