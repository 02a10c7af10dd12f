import type { Settings } from '../settings'

export interface SmsSender {
  /** Providers with a template of their own take the code alone. */
  send(mobile: string, code: string, text: string): Promise<void>
}

/** With no provider set, the operator reads the code on the server's terminal. */
export const smsSender = (settings: Settings): SmsSender =>
  settings.sms
    ? {
        async send(mobile, code, text) {
          const { url, key } = settings.sms!
          const reply = await fetch(url, {
            method: 'POST',
            headers: { 'content-type': 'application/json', ...(key ? { authorization: `Bearer ${key}` } : {}) },
            body: JSON.stringify({ mobile, code, text }),
            signal: AbortSignal.timeout(10_000),
          })
          if (!reply.ok) throw new Error(`SMS provider answered ${reply.status}`)
        },
      }
    : { send: async (mobile, code) => console.log(`SMS ${mobile}: ${code}`) }
