import { type Component, createSSRApp, ref } from 'vue'
import { renderToString } from 'vue/server-renderer'
import { expect, test, vi } from 'vitest'
import type { DeviceRow } from '~/model/records/equipment'
import { byShifts, fixedHours, freeHours } from '~/model/rules/attendance/clockTypes'
import { columnsOf, kinds, modes } from '~/model/rules/devices'
import type { Field } from '~/model/rules/formFields'
import { added, changed } from '~/model/rules/questionnaireDesign'
import { fieldTypes } from '~/model/rules/templateFields'
import FieldControl from './common/form/FieldControl.vue'
import DayCards from './features/attendance/statistics/DayCards.vue'
import { factOf } from './features/equipment/live/readingTexts'
import QuestionAnswer from './features/party/questionnaires/QuestionAnswer.vue'
import QuestionDesign from './features/party/questionnaires/QuestionDesign.vue'

/** Components that draw one thing in several modes: what one mode says no other keeps to itself. */
vi.hoisted(() => {
  const storage = { getItem: () => null, setItem() {}, removeItem() {} }
  const browser = {
    localStorage: storage,
    sessionStorage: storage,
    CSS: { supports: () => true },
    document: Object.assign(new EventTarget(), { querySelector() {}, createElement: () => ({}) }),
    location: new URL('https://office.example/'),
    addEventListener() {},
  }
  for (const [name, part] of Object.entries(browser)) vi.stubGlobal(name, part)
})

/** What somebody reads there, typed texts too. */
const read = async (card: Component, props: object) =>
  (await renderToString(createSSRApp(card, { ...props })))
    .replace(/<(?:textarea|input)[^>]* value="([^"]*)"[^>]*>/g, '$1')
    .replace(/<[^>]*>/g, '')

test.each([
  ['one choice', fieldTypes.choice, '*01[单选]场次'],
  ['several choices', fieldTypes.several, '*01[多选]场次'],
  ['a text', fieldTypes.text, '*01场次'],
  ['pictures', fieldTypes.pictures, '*01场次'],
])('a question for %s is the same while it is designed, locked, answered and read', async (_, type, head) => {
  const [question] = changed(added([], type), 0, { title: '场次', isRequired: true })
  const modes = await Promise.all([
    read(QuestionDesign, { question, at: 0 }),
    read(QuestionDesign, { question, at: 0, locked: true }),
    read(QuestionAnswer, { question, at: 0, value: question.value }),
    read(QuestionAnswer, { question, at: 0, value: question.value, readonly: true }),
  ])
  const whole = head + (question.popupList ?? []).map(({ value }) => value).join('')
  expect(modes.map(said => said.slice(0, whole.length))).toEqual(modes.map(() => whole))
})

test.each<[string, Partial<Field>, unknown, string]>([
  ['a text', { kind: 'text' }, '周子昂', '周子昂'],
  ['a long text', { kind: 'lines' }, '两行', '两行'],
  ['money', { kind: 'money', unit: '元' }, '800.25', '800.25元'],
  ['a choice', { kind: 'choice', options: [{ code: 2, name: '事假' }] }, 2, '事假'],
  ['several choices', { kind: 'several', options: [{ code: 2, name: '事假' }] }, [2], '事假'],
  ['a day', { kind: 'day' }, '2020-03-02', '2020-03-02'],
  ['days', { kind: 'days' }, ['2020-03-02', '2020-03-04'], '2020-03-02 至 2020-03-04'],
  ['a moment', { kind: 'moment' }, '2020-03-02 09:30:00', '2020-03-02 周一 09:30'],
  ['a figure', { kind: 'digits', unit: '小时' }, '7.5', '7.5小时'],
])('a field for %s says the same while it is filled in and read', async (_, field, value, said) => {
  const shown = (still: boolean) =>
    read(FieldControl, { field: { key: 'it', label: '内容', ...field, still }, values: { it: value } })
  expect([await shown(false), await shown(true)]).toEqual([`内容${said}`, `内容${said}`])
})

test.each(Object.keys(kinds).map(Number))(
  'a device of kind %i says the same on its card and in its sheet',
  deviceType => {
    const cooler = { condMode: modes.heat, coolCondTemp: 25, hotCondTemp: 30, getCondTemp: 21 }
    const state: object = { ...cooler, temperature: 22, humidity: 46, waterLevelValue: 180, accessStatus: 1 }
    const device = { deviceType, status: 1, ...state } as DeviceRow
    const said = (place: 'popup' | 'card') => columnsOf(deviceType, place).map(column => factOf(column, device))
    const onCard = new Map(said('card'))
    const both = said('popup').filter(([title]) => onCard.has(title))
    expect(both).toEqual(both.map(([title]) => [title, onCard.get(title)]))
  },
)

test.each([
  ['fixed hours', fixedHours, ['09:00', '18:00'], '09:00上班正常(08:46)18:00下班正常(18:19)'],
  ['free hours', freeHours, ['00:00', '23:59'], '上班正常(08:46)下班正常(18:19)'],
  ['a duty of 24 hours', byShifts, ['08:00', '07:59'], '08:00上班正常(08:46)07:59次日下班正常(18:19)'],
])('a day of %s tells of set times only where there are some', async (_, clockType, [from, to], says) => {
  const detail = {
    standardClockInTime: from,
    standardClockOutTime: to,
    clockInTime: '2027-01-07 08:46:00',
    clockOutTime: '2027-01-07 18:19:00',
    clockInResult: 1,
    clockOutResult: 1,
  }
  const day = { day: ref({ clockType, attendanceDetails: [detail] }), outside: ref([]), failed: ref(), waits: ref() }
  expect(await read(DayCards, { day })).toContain(`-${says}`)
})
