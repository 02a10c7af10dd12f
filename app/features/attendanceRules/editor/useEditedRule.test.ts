import { effectScope, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import type { ClockRule } from '~/model/records/attendance'
import { ruleTemplate, settingOf, withSettings } from '~/model/rules/attendance/clockRuleSettings'
import { phoneStorage } from '~/tests/phoneStorage'

vi.stubGlobal('localStorage', phoneStorage())
vi.stubGlobal('sessionStorage', phoneStorage())
vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible', querySelector() {} }))
vi.stubGlobal('addEventListener', () => {})
vi.stubGlobal('location', new URL('https://office.example/'))
const shown: (() => unknown)[] = []
vi.mock('~/app/frame/pages', () => ({
  relaunch() {},
  usePage: () => ({ id: 4, route: { path: 'rule' }, query: { id: 1 } }),
}))
vi.mock('~/app/frame/pageEvents', () => ({ onPageShow: (tell: () => unknown) => shown.push(tell), onPullDown() {} }))
vi.mock('~/app/common/people/usePick', () => ({ usePick() {} }))

const { useEditedRule } = await import('./useEditedRule')
const { draftOf } = await import('../ruleDraft')

test('a setting that is changed while the rule is being read again stays as it was set', async () => {
  const code = 'CLOCK_IN_TAKE_PHOTOS'
  const rule = {
    ...ruleTemplate(),
    id: 1,
    name: '总部',
    ruleMembers: [],
    ruleWhiteList: [],
    clockPositions: [],
  } as unknown as ClockRule
  let answer = () => {}
  const read = () =>
    new Promise<never>(
      resolve =>
        (answer = () => resolve({ code: 0, msg: '', data: { records: [structuredClone(rule)], total: 1 } } as never)),
    )
  const edited = effectScope().run(() => useEditedRule({ read, missing: '', bound: () => [] }))!
  answer()
  await vi.waitFor(() => expect(edited.isReady.value).toBe(true))
  for (const tell of shown) tell()
  const above = draftOf(4)
  const now = Number(settingOf(above.get(), code)) ? '0' : '1'
  above.change({ ruleCommutingParams: withSettings(above.get().ruleCommutingParams, { [code]: now }) })
  answer()
  await new Promise(resolve => setTimeout(resolve, 20))
  await nextTick()
  expect([settingOf(above.get(), code), settingOf(edited.rule.value, code), edited.unsaved.value.has(code)]).toEqual([
    now,
    now,
    true,
  ])
})
