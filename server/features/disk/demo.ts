import type { UserId } from '~/model/records/ids'
import { diskTypes, spaceTypes } from '~/model/rules/diskTypes'
import type { Office } from '../../core/office'
import { drawnAsJpeg } from '../../core/data/thumbnails'
import { pageWith } from '~/server/demo/scannedPage'
import type { Disk } from './storedFiles'

/** A stage in the light of the evening: as many colours as there are pictures. */
const scene = (at: number, of: number) => {
  const hue = (at * 360) / of
  const beams = [90, 300, 520].map(
    (x, beam) =>
      `<polygon points="${x + 60},0 ${x + 100},0 ${x + 190 - beam * 70},460 ${x - 40 - beam * 50},460" fill="hsl(${hue + beam * 25} 80% 72%)" opacity=".35"/>`,
  )
  const players = [150, 260, 400, 510, 610].map(
    (x, player) =>
      `<g fill="#16121c"><circle cx="${x}" cy="${400 + (player % 2) * 14}" r="17"/><path d="M${x - 26} 500q26-100 52 0z"/></g>`,
  )
  return `<svg xmlns="http://www.w3.org/2000/svg" width="750" height="560"><rect width="750" height="560" fill="hsl(${hue + 220} 45% 14%)"/>${beams.join('')}<rect y="480" width="750" height="80" fill="hsl(${hue + 20} 30% 22%)"/>${players.join('')}</svg>`
}

/** Papers and pictures of a concert, as its people share them. */
export const furnishDisk = async ({ staff, files, store }: Office, disk: Disk) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const [boss, head, tech, planner] = ['陈立远', '林晓雯', '周子昂', '宋嘉宁'].map(
    name => staff.accounts.first({ name })!.id,
  )
  const receive = (userId: UserId, bizCode: string, fileName: string, bytes: Buffer) =>
    files.bring(bytes, { fileName, bizCode, bizId: '', organizationId, userId })

  const papers = await Promise.all(
    (
      [
        [planner, '流程单.pdf', 'New Year Concert - Running Order'],
        [tech, '灯位图.pdf', 'Lighting Plan 1:100'],
        [tech, '音响清单.pdf', 'Sound Equipment'],
        [boss, '演出合同范本.pdf', 'Performance Contract'],
      ] as const
    ).map(([userId, name, line]) => receive(userId, '10102', name, Buffer.from(pageWith(line)))),
  )
  const count = 7
  const pictures = await Promise.all(
    Array.from({ length: count }, async (_, at) =>
      receive(at % 3 ? planner : head, '10101', `排练${at + 1}.jpg`, await drawnAsJpeg(scene(at, count))),
    ),
  )

  store.atomic(() => {
    const shared = {
      spaceType: spaceTypes.shared,
      partyBuildingType: -1,
      organizationId,
      members: [boss, head, tech, planner],
    }
    const space = disk.spaces.add({ ...shared, name: '新年音乐会资料', diskType: diskTypes.files, ownerId: boss })
    const stage = disk.addFolder(tech, space, -1, { name: '舞台图纸' }).id
    const places = [-1, stage, stage, -1]
    const [, , , contract] = papers.map((file, at) => disk.addFile(file.userId, space, places[at], { file, name: '' }))
    const album = disk.spaces.add({ ...shared, name: '新年音乐会排练', diskType: diskTypes.album, ownerId: planner })
    for (const file of pictures) disk.addFile(file.userId, album, -1, { file, name: '' })
    disk.shares.add({
      entryId: contract.id,
      userId: boss,
      organizationId,
      createTime: contract.createTime,
      members: [head, planner],
      readTimes: { [planner]: contract.createTime },
      isCancel: 0,
    })
  })
}
