import { expect, test } from 'vitest'
import { applicationApi } from '~/model/api'
import { applicationOffice, boss, brand, head, tech } from '~/tests/applicationOffice'
import { lockAccounts } from '../login/accountsLockedBySettings'

const { office, submit, waiting, decide } = applicationOffice()

test('a document is signed by each approver before they agree', async () => {
  await submit(brand, 24, { fileName: '合作函', urgencyLevel: '2', fileFromCompany: '苏州大剧院' }, [head, boss])
  const [mine] = await waiting(boss)
  expect(mine.auditProcess, 'all at once').toMatchObject({ isSequence: 0 })
  expect((await decide(boss, mine, 'pass')).msg).toBe('请先进行签名确认！')
  const form = new FormData()
  form.set('applicationId', String(mine.id))
  form.set('file', new Blob([Buffer.from('89504e470d0a1a0a', 'hex')], { type: 'image/png' }), 'sign.png')
  const sign = async (who: string) =>
    (
      await fetch(`${office().address}/api/v1/document/sign`, {
        method: 'POST',
        headers: { authorization: `Bearer ${office().token(who)}` },
        body: form,
      })
    ).json()
  expect((await sign(tech)).code, 'nobody else').not.toBe(0)
  expect(await sign(boss)).toMatchObject({ code: 0, data: true })
  expect((await office().ask(boss, () => applicationApi.seesign({ applicationId: mine.id }))).data.url).toContain(
    'sign=',
  )
  expect((await decide(boss, mine, 'pass')).code).toBe(0)
  expect((await decide(head, mine, 'pass')).msg, 'the signature of one is not that of all').toBe('请先进行签名确认！')

  expect(await sign(head)).toMatchObject({ code: 0 })
  const lock = (mobiles: string[]) => office().office.atomic(() => lockAccounts(office().office, mobiles))
  lock([head])
  const { id } = mine
  const [again] = await waiting(boss)
  expect(again, 'for somebody else they sign anew').toMatchObject({ id, ifSign: false })
  expect((await decide(boss, again, 'pass')).msg, 'not with the signature of who is gone').toBe('请先进行签名确认！')
  expect(await sign(boss)).toMatchObject({ code: 0 })
  expect((await waiting(boss))[0]).toMatchObject({ id, ifSign: true })
  expect((await decide(boss, again, 'pass')).code).toBe(0)
  lock([])
  const { data } = await office().ask(brand, () => applicationApi.auditDetail({ applicationId: id }))
  const signatures = data.auditProcess.auditProcessDetails.map(({ signature }) => signature)
  expect(new Set(signatures).size, 'each step has its own').toBe(2)
  for (const url of signatures) expect((await fetch(office().address + url)).status).toBe(200)
})
