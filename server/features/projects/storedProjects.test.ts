import { expect, test } from 'vitest'
import { pmContractApi, pmProgressApi, pmRiskApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import { getFormattedDate } from '~/model/rules/dates'
import { fourStages, projectsOffice } from '~/tests/projectsOffice'

/** `both` works for two companies. */
const [boss, clerk, both] = ['13800000001', '13800000002', '13800000005']
const { office, idOf, concert, formOf, running } = projectsOffice()

test('a record is found by the name that heads its list, and by that of its project', async () => {
  const named = async (ask: (query: object) => Promise<Envelope<{ records: { name: string }[] }>>, word: string) =>
    (await office().ask(boss, () => ask({ pmProjectName: word }))).data.records.map(({ name }) => name)
  const contracts = (word: string) => named(pmContractApi.getcontractlist, word)
  expect(await contracts('演出合同')).toEqual(['周年音乐会演出合同'])
  expect(await contracts((await concert()).name)).toEqual(['周年音乐会演出合同'])
  expect(await contracts('装修合同')).toEqual([])
  expect(await named(pmRiskApi.risklist, '升降台')).toEqual(['升降台异响'])
})

test('whose last day in a company is over does nothing more for it in a project, wherever they still work', async () => {
  const { staff } = office().office
  const [own, other] = staff.organizationsOf(idOf(both))
  const id = await running(clerk, formOf('告别演出', [boss], { 1: both }))
  const place = staff.membership(idOf(both), own.id)!
  const progress = { pmProjectId: id, progressDetails: fourStages }
  const plans = async () => (await office().ask(both, () => pmProgressApi.getPmProgress(progress), other.id)).msg
  staff.endPlace(place, { heldUntil: getFormattedDate() })
  expect(await plans()).toBe('项目不存在')
  staff.reopen(staff.held(idOf(both), own.id)[0])
  expect(await plans(), 'it was a slip').toBe('提交成功')
})
