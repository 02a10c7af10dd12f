import { expect, test } from 'vitest'
import { pmContractApi, pmRiskApi } from '~/model/api'
import type { Envelope } from '~/model/api/service'
import { projectsOffice } from '~/tests/projectsOffice'

const boss = '13800000001'
const { office, concert } = projectsOffice()

test('a record is found by the name that heads its list, and by that of its project', async () => {
  const named = async (ask: (query: object) => Promise<Envelope<{ records: { name: string }[] }>>, word: string) =>
    (await office().ask(boss, () => ask({ pmProjectName: word }))).data.records.map(({ name }) => name)
  const contracts = (word: string) => named(pmContractApi.getcontractlist, word)
  expect(await contracts('演出合同')).toEqual(['新年音乐会演出合同'])
  expect(await contracts((await concert()).name)).toEqual(['新年音乐会演出合同'])
  expect(await contracts('装修合同')).toEqual([])
  expect(await named(pmRiskApi.risklist, '升降台')).toEqual(['升降台异响'])
})
