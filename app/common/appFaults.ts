import { faultApi } from '~/model/api'
import { versionName } from '~/model/version'
import { ownBuild } from '~/app/frame/keepApp'
import { messageOf } from '~/app/frame/appFaults'
import { topPage } from '~/app/frame/pages'
import { lasting } from '~/app/frame/storage'
import { officeTime } from './officeTime'
import { isOwnOffice } from './request'

declare module '~/app/frame/storage' {
  interface LastingKeys {
    /** Those of a day that the office has heard of. */
    faults: { day: string; told: string[] }
  }
}

const mostOfDay = 5
const plain = (text: string, most: number) => text.replace(/[^ -~]+/g, '~').slice(0, most)

/** The code itself tells what the message may not, and it holds nobody's words. */
const codeAt = async (stack = '') => {
  const [, address, line, column] = /(https?:[^\s()]+?):(\d+):(\d+)/.exec(stack) ?? []
  if (!address || new URL(address).origin !== location.origin) return ''
  const text = await (await fetch(address, { cache: 'force-cache' })).text()
  const from = Math.max(0, Number(column) - 80)
  return text.split('\n')[Number(line) - 1]?.slice(from, from + 160) ?? ''
}

/** Each once a day, and not too many. */
const isNews = (fault: string) => {
  const today = officeTime.today()
  const { day, told } = lasting.get('faults') ?? { day: '', told: [] }
  const before = day === today ? told : []
  if (before.length >= mostOfDay || before.includes(fault)) return false
  lasting.set('faults', { day: today, told: [...before, fault] })
  return true
}

/** What went wrong on this phone, to whoever keeps the office; what people wrote stays here. */
export const tellFault = async (error: unknown) => {
  const message = plain(messageOf(error), 200)
  const page = plain(topPage()?.route.path ?? '', 100)
  if (!isOwnOffice() || !isNews(`${message} ${page}`)) return
  const code = await codeAt((error as Partial<Error> | null)?.stack).then(
    text => plain(text, 200),
    () => '',
  )
  if (!navigator.onLine) await new Promise(resolve => addEventListener('online', resolve, { once: true }))
  const version = plain(`${versionName} ${ownBuild() ?? ''}`, 100)
  await faultApi.tell({ message, code, page, version, engine: plain(navigator.userAgent, 300) })
}
