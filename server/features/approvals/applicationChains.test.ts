import { expect, test } from 'vitest'
import { trip as tripType } from '~/model/rules/applicationTypes'
import { applicationOffice, boss, planner, sister, tech, trip } from '~/tests/applicationOffice'

const { office, id, submit, waiting, decide } = applicationOffice()

test('a paper opens by its address for whoever may read it, colleague or not', async () => {
  const { files } = office().office
  const contract = async (...chain: string[]) => {
    const key = `contract-${chain.length}`
    const file = files.attachments.add({
      fileName: '合同.pdf',
      key,
      contentType: '',
      size: 1,
      bizCode: '2',
      bizId: '',
      organizationId: null,
      userId: id(planner),
    })
    expect(
      (
        await submit(
          planner,
          34,
          { contractName: '-', contractCode: '-', SignDate: '2027-01-04', partner: '-', contractAmount: '1' },
          chain,
          { attchments: [{ annexId: file.id }] },
        )
      ).msg,
    ).toBe('提交成功')
    return [planner, tech, sister].map(who => files.mayOpen(file, office().pass(who).cookie))
  }
  expect([await contract(boss), await contract(boss, sister)]).toEqual([
    [true, false, false],
    [true, false, true],
  ])
})

test('a red number tells of what others have done, not of what one did oneself', async () => {
  const counted = () =>
    [boss, tech].map(who => [...office().office.notices.counted(id(who)).values()].reduce((sum, n) => sum + n, 0))
  const file = (approver: string, day: string) => async () => {
    const there = { ...trip, startDate: `${day} 08:00:00`, endDate: `${day} 20:30:00` }
    expect((await submit(boss, tripType, there, [approver])).msg).toBe('提交成功')
    const [paper] = await waiting(approver)
    expect((await decide(approver, paper, 'pass')).code).toBe(0)
  }
  const publish = async () => {
    const body = { title: '停电', authorName: '工程部', content: '周六', visibleUserIds: [boss, tech].map(id) }
    expect((await office().as(boss)('POST', 'release/bulletin', body)).code).toBe(0)
  }
  const found = []
  for (const happens of [file(boss, '2027-02-01'), file(tech, '2027-02-02'), publish]) {
    const before = counted()
    await happens()
    found.push(counted().map((now, at) => now - before[at]))
  }
  expect(found).toEqual([
    [0, 0],
    [1, 0],
    [0, 1],
  ])
})
