import { expect, test } from 'vitest'
import { entry } from '~/model/rules/applicationTypes'
import { passed } from '~/model/rules/decisionStates'
import { openTestOffice } from '~/tests/office'
import { kind } from '../../core/data/records'
import type { Filed } from '../../core/decisions/applicationEffects'

test('whoever may take a paper back reads its files, too', async () => {
  const office = await openTestOffice()
  const { files, staff, store } = office.office
  const [boss, hr, colleague] = ['13800000001', '13800000003', '13800000004']
  const [userId, organizationId] = [office.account(boss).id, staff.organizationsOf(office.account(boss).id)[0].id]
  const about = { fileName: '简历.pdf', bizCode: '2', bizId: '', organizationId, userId }
  const { id } = await files.bring(Buffer.from('简历'), about)
  const file = files.attachments.get(id)!
  const paper = { applicationType: entry, params: [], steps: [], turn: [], acted: [], copied: [], status: passed }
  const attachments = [{ id, url: files.address(file) }]
  kind<Filed>(store, 'application').add({ ...paper, userId, organizationId, attachments } as unknown as Filed)
  const place = staff.membership(office.account(hr).id, organizationId)!
  staff.memberships.change(place.id, { roles: ['ROLE_HUMAN_MANAGER'] })
  expect([hr, colleague].map(who => files.mayOpen(file, office.pass(who).cookie))).toEqual([true, false])
  await office.close()
})
