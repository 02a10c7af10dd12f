import { afterAll, beforeAll } from 'vitest'
import { cloudDiskApi } from '~/model/api'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import { openTestOffice } from './office'

export const [owner, member, other, stranger] = ['13800000002', '13800000003', '13800000004', '13900000022']

/** An office whose people share files. */
export const diskOffice = () => {
  let office: Awaited<ReturnType<typeof openTestOffice>>
  beforeAll(async () => void (office = await openTestOffice()))
  afterAll(() => office.close())
  const idOf = (mobile: string) => office.account(mobile).id
  const upload = async (who: string, name = '合同.pdf', bizCode = '10102') => {
    const body = new FormData()
    body.append('bizCode', bizCode)
    body.append('file', new Blob([`bytes of ${name}`]), name)
    const reply = await fetch(`${office.address}/api/v1/attachment/upload`, {
      method: 'POST',
      headers: { authorization: `Bearer ${office.token(who)}` },
      body,
    })
    return (await reply.json()).data as { id: number; url: string; name: string }
  }
  const inFolder = async (who: string, cloudDiskId: number, parentId = -1) =>
    (await office.ask(who, () => cloudDiskApi.getSpaceFileListMe({ cloudDiskId, parentId, pageSize: 20 }))).data
      ?.records ?? []

  return {
    office: () => office,
    idOf,
    upload,
    opens: async (who: string, url: string) => (await fetch(office.address + url, { headers: office.pass(who) })).ok,
    async spaceOf(who: string, name: string, ...members: string[]) {
      const kind = { diskType: diskTypes.files, spaceType: spaceTypes.shared, partyBuildingType: -1 }
      await office.ask(who, () => cloudDiskApi.createShareSpace({ ...kind, name }))
      const [space] = (await office.ask(who, () => cloudDiskApi.getSpaceList(kind))).data.records
      await office.ask(who, () =>
        cloudDiskApi.setSpaceMember(
          space.id,
          [who, ...members].map(mobile => ({ userId: idOf(mobile), memberId: idOf(mobile) })),
        ),
      )
      return space.id as number
    },
    inFolder,
    async put(who: string, cloudDiskId: number, name: string, parentId = -1, isDir = 0) {
      const file = isDir ? { name } : await upload(who, name)
      await office.ask(who, () => cloudDiskApi.addSpaceFile({ cloudDiskId, files: [{ ...file, parentId, isDir }] }))
      return (await inFolder(who, cloudDiskId, parentId)).find(entry => entry.name === name)!
    },
  }
}
