import { expect, test } from 'vitest'
import { served } from '~/server/core/requests/http'
import { askByFetch, onlyRead } from '../askByFetch'
import { equip, type Made, type Maker } from '../fillIn'
import { openTestOffice } from '../office'
import { isSweep, openingsFor, patienceForPages, phones, someOf } from '../phone'

const { as } = phones()

interface Form {
  path: string
  query: object
}

/** Records of a project are filed by those who answer for that part of it. */
const [boss, ...others] = ['13800000001', '13800000003', '13800000004']
const sample = 'shows what such a form looks like'
/** Why nothing is sent from there. */
const unsent: Record<string, string> = {
  '/subpkg1/pages/Partybuilding/curriculumSystem/detail': sample,
  '/subpkg2/pages/clock/workingPeriod': sample,
  '/pages/EquipmentIntegration/AddRule': 'its limits are figures, some below zero',
  '/subpkg1/pages/Partybuilding/partyCommittee/addForm': 'its questions are written on a page of their own',
  '/subpkgProject/pages/schedule/scheduleFillIn': 'its stages follow each other',
  '/subpkgProject/pages/personnelManagement/personnelDeclare': 'nobody stands in two of its groups',
  '/subpkgProject2/pages/FinanceManagement/FinanceApprove': 'its stages follow each other',
  '/subpkgProject2/pages/FinanceManagement/FinanceReport': 'the first stage of the plan is over',
  '/pages/contact/UserDetailPage': 'the line for messages takes it once its field is left',
}

/** Fills in each form that has a field for words, and presses its button. */
const fillAll = async (mobile: string, forms: Form[]) => {
  const context = (await as(mobile)).context()
  for (const script of [askByFetch, onlyRead, equip]) await context.addInitScript(script)
  const waiting = [...forms]
  const filled: [Form, Made][] = []
  const walk = async () => {
    const page = await context.newPage()
    await page.goto('/pages/my/my')
    await page.getByText('个人中心').first().waitFor()
    for (let form; (form = waiting.shift());) {
      const made = await page.evaluate(
        ({ path, query }) => (window as unknown as { maker: Maker }).maker.make(path, query, '灯'),
        form,
      )
      if (!made) continue
      if (made.words.length) filled.push([form, made])
      await page.evaluate(() => (window as unknown as { maker: Maker }).maker.back())
    }
  }
  await Promise.all(Array.from({ length: 4 }, walk))
  return filled
}

/** What the office reads of a request: a schema drops whatever it doesn't name. */
const openReader = async () => {
  // Its doors are known once it has opened.
  const office = await openTestOffice()
  await office.close()
  const doors = [...served().values()]
    .toSorted((one, other) => one.line.ids.length - other.line.ids.length)
    .map(({ line, body }) => ({
      body,
      address: new RegExp(`^${line.method} ${line.path.replace(/\{[^}]+\}/g, '[^/]+')}$`),
    }))
  return (request: string) => {
    const [, method, path, text] = /^(\w+) ([^ ?]+)\S* ([^]*)$/.exec(request)!
    const sent = JSON.parse(text || '{}')
    // What had stood there is read apart.
    if (!Array.isArray(sent)) delete sent.opened
    const body = doors.find(({ address }) => address.test(`${method} api/v1/${path}`))?.body
    const { data, error } = body?.safeParse(sent) ?? {}
    return { sent: JSON.stringify(sent), read: JSON.stringify(data ?? ''), refusal: error?.issues[0].message }
  }
}

test(
  'whatever is typed into a form is sent, and the office reads all of it',
  async () => {
    const read = await openReader()
    const openings = someOf(await openingsFor(await as(boss), { isEachForm: true }), 1)
    const forms = openings.map(async ([path, opening]) =>
      typeof opening === 'string' ? [] : [{ path, query: await opening() }],
    )
    const filled = new Map<Form, Made>()
    let left: Form[] = (await Promise.all(forms)).flat()
    for (const mobile of [boss, ...others]) {
      for (const [form, made] of left.length ? await fillAll(mobile, left) : []) filled.set(form, made)
      left = [...filled].flatMap(([form, { sent }]) => (sent.length ? [] : form))
    }
    const found = [...filled].flatMap(([{ path }, { words, sent, said }]) => {
      if (!sent.length) return path in unsent ? [] : `${path} sends nothing: ${said.join()}`
      const requests = sent.map(read)
      const refusal = requests.find(({ refusal }) => refusal)?.refusal
      if (refusal) return `${path} lets through what the office refuses: ${refusal}`
      return words.flatMap(([name, word]) => {
        if (!requests.some(({ sent }) => sent.includes(word))) return `${path} doesn't send ${name}`
        return requests.some(({ read }) => read.includes(word)) ? [] : `${path} sends ${name}, but its schema drops it`
      })
    })
    expect([...new Set(found)]).toEqual([])
    if (isSweep) expect(filled.size, 'else nothing was filled in').toBeGreaterThan(0)
  },
  patienceForPages,
)
