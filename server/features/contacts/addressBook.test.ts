import { request } from 'node:http'
import { gunzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import type { AddressBookNode } from '~/model/records/people'
import { staffOffice } from '~/tests/staffOffice'

const { office, idOf, leave } = staffOffice()

const [manager, head, staff] = ['13800000001', '13800000002', '13800000003']

test('a large book travels packed, and again only when it has changed', async () => {
  const { accounts, memberships, organizations } = office().office.staff
  const organizationId = organizations.first({ name: '海澜演艺有限公司' })!.id
  const added = Array.from({ length: 200 }, (_, at) => {
    const account = office().office.staff.addAccount({ mobile: String(15_000_000_000 + at), name: `员工${at}` })
    memberships.add({
      userId: account.id,
      organizationId,
      departmentId: null,
      roles: [],
      employeeType: 1,
      status: 1,
      joined: 0,
    })
    return account
  })

  /** As a browser asks that holds the answer of `tag`. */
  const ask = (mobile: string, tag = '') =>
    new Promise<{ status?: number; tag: string; names: string[]; own: string[] }>((resolve, reject) => {
      const headers = {
        authorization: `Bearer ${office().token(mobile)}`,
        'accept-encoding': 'gzip',
        'if-none-match': tag,
      }
      const sent = request(
        `${office().address}/api/v1/address/book/list/tree/${organizationId}`,
        { headers },
        async reply => {
          const bytes = Buffer.concat(await reply.toArray())
          const nodes: AddressBookNode[] = bytes.length ? JSON.parse(gunzipSync(bytes).toString()).data : []
          const own = nodes.filter(node => node.type === 3 && node.ifDepartmentManager).map(({ name }) => name)
          resolve({ status: reply.statusCode, tag: reply.headers.etag!, names: nodes.map(({ name }) => name), own })
        },
      )
      sent.on('error', reject).end()
    })

  const first = await ask(staff)
  expect([first.status, first.own]).toEqual([200, []])
  expect(first.names).toContain('员工7')
  expect(await ask(staff, first.tag)).toMatchObject({ status: 304, names: [] })
  expect((await ask(head, first.tag)).own, 'whoever may do more holds another book').toEqual(['人力资源部'])
  expect((await ask(manager, first.tag)).own.length).toBeGreaterThan(3)

  accounts.change(added[7].id, { name: '改名了' })
  accounts.change(added[8].id, { state: 'disabled' })
  const later = await ask(staff, first.tag)
  expect(later.status).toBe(200)
  expect(later.names).toContain('改名了')
  expect(later.names, 'nobody picks somebody whose account is closed').not.toContain('员工8')
})

test('a form that begins with the people of the last one hears who of them has gone', async () => {
  const [leaver, sister] = ['13900000010', '13900000024']
  const [{ id: home }] = office().office.staff.organizationsOf(idOf(staff))
  const { name } = office().account(leaver)
  const people = `${idOf(manager)}@${home},${idOf(leaver)}@${home},${idOf(leaver)},${idOf(sister)}`
  const gone = async () =>
    (await office().as(staff)('GET', `employee/gone?people=${people}`)).data.map(
      (person: { name: string }) => person.name,
    )
  expect(await gone()).toEqual(['所选人员'])
  await leave(leaver)
  expect(await gone()).toEqual([name, name, '所选人员'])
})
