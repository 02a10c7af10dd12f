import { afterAll, beforeAll, expect, test } from 'vitest'
import type { OwnCustom } from '~/model/records/customers'
import { openTestOffice } from '~/tests/office'
import { openStaff } from '../../core/people/staff'
import { openCustomers } from './storedCustomers'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [boss, brand] = ['13800000001', '13800000004']
const id = (mobile: string) => office.account(mobile).id
const company = () => office.office.staff.organizationsOf(id(boss))[0].id

const form = { name: '周海宁', phone: '13505712088', belongCompany: '云栖旅行社', position: '', comment: '' }
const add = (who: string, more: object = {}) =>
  office.as(who)('POST', 'custom/own/add', { ...form, projectId: 1, organizationId: company(), ...more })
const list = async (who: string, query = 'origin=1') =>
  (await office.as(who)('GET', `custom/own/list?${query}`)).data as { records: OwnCustom[]; total: number } | null
const names = async (who: string, query?: string) => (await list(who, query))?.records.map(({ name }) => name)

test('a customer is found however a phone writes the name', async () => {
  const found = () =>
    Promise.all(['O’neill', '阿依古丽•', 'ＬＩ'].map(name => names(brand, `origin=1&name=${encodeURIComponent(name)}`)))
  const all = ["O'Neill", '阿依古丽·买买提江', 'Li Wei']
  for (const [at, name] of all.entries()) await add(brand, { name, phone: `1380000111${at}` })
  expect(await found()).toEqual(all.map(name => [name]))
  // As an earlier version kept them.
  const { store } = office.office
  store.sql.exec(`UPDATE "customer records" SET data = json_set(data, '$.words', data ->> 'name');
                  DELETE FROM step WHERE name = 'customers by numbers with signs'`)
  openCustomers({ ...office.office, staff: openStaff(store) })
  expect(await found()).toEqual(all.map(name => [name]))
  for (const { id } of (await list(brand))!.records) await office.as(brand)('DELETE', `custom/own/${id}`)
})
