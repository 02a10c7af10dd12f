import { expect, test } from 'vitest'
import { applicationOffice, boss, planner, sister, tech } from '~/tests/applicationOffice'

const { office, id, submit } = applicationOffice()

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
