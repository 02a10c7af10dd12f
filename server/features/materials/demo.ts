import type { UserId } from '~/model/records/ids'
import { thingPhoto } from '~/server/demo/drawings'
import { uploads } from '~/server/demo/papers'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import { newCode, type Warehouse } from './storedMaterials'

type Thing = [
  name: string,
  unit: string,
  specification: string,
  brand: string,
  price: string,
  shelves: string,
  quantity: number,
  shape: string,
]
const things: Thing[] = [
  [
    '矿泉水',
    '箱',
    '550ml×24',
    '山泉',
    '36.00',
    'A-01',
    60,
    '<path d="M170 70h60v40q34 20 34 60v140q0 22-22 22h-84q-22 0-22-22V170q0-40 34-60z"/><path d="M136 200h128v60H136z" fill="#fff"/>',
  ],
  [
    '抽纸',
    '提',
    '3层×10包',
    '柔棉',
    '25.90',
    'A-02',
    45,
    '<path d="M160 190q-10-70 30-100 0 30 40 20-20 40 20 80z" fill="#fff"/><rect x="90" y="190" width="220" height="136" rx="12"/>',
  ],
  [
    '5号电池',
    '盒',
    '24粒',
    '长能',
    '48.00',
    'B-03',
    30,
    '<rect x="120" y="110" width="66" height="216" rx="10"/><rect x="140" y="92" width="26" height="18"/><rect x="214" y="110" width="66" height="216" rx="10"/><rect x="234" y="92" width="26" height="18"/><path d="M120 180h66M214 180h66"/>',
  ],
  [
    '黑色电工胶布',
    '卷',
    '18mm×20m',
    '恒力',
    '4.50',
    'B-05',
    120,
    '<circle cx="200" cy="214" r="112" fill="#3b3b42"/><circle cx="200" cy="214" r="56" fill="#f1efe9"/>',
  ],
  [
    '对讲机耳麦',
    '个',
    'K型接口',
    '讯通',
    '68.00',
    'C-01',
    16,
    '<path d="M100 230q0-120 100-120t100 120" fill="none" stroke-width="20"/><rect x="76" y="214" width="50" height="92" rx="20"/><rect x="274" y="214" width="50" height="92" rx="20"/><path d="M110 306q20 30 70 26" fill="none"/><circle cx="188" cy="332" r="10"/>',
  ],
  [
    '舞台地贴',
    '卷',
    '50mm×33m',
    '恒力',
    '22.00',
    'C-04',
    0,
    '<path d="M90 150v110q0 50 110 50t110-50V150z"/><ellipse cx="200" cy="150" rx="110" ry="50"/><ellipse cx="200" cy="150" rx="50" ry="22" fill="#fff"/>',
  ],
]

/** Stocked warehouses, and something to collect. */
export const furnishMaterials = (
  office: Office,
  { step, workday }: Past,
  { materials, distributions, move, give, reserve, collect }: Warehouse,
) => {
  const { staff, files } = office
  const [boss, tech, brand, planner, parkBoss, guard] = ['陈立远', '周子昂', '何雨桐', '宋嘉宁', '邓丽华', '石磊'].map(
    name => staff.accounts.first({ name })!.id,
  )
  /** Answers how something is handed out there. */
  const stock = (company: string, keeper: UserId, stocked: Thing[]) => {
    const organizationId = staff.organizations.first({ name: company })!.id
    const made = stocked.map(([name, unit, specification, brandName, price, shelves, quantity, shape], at) => {
      const id = step(`${workday(-28)} 1${at % 2}:${10 + at * 7}`, async () => {
        const upload = uploads(office, organizationId, '10401')
        const picture = await upload(keeper, `${name}.jpg`, thingPhoto(30 + at * 55, shape))
        const attachments = files.taken([picture], keeper)
        return materials.add({
          organizationId,
          code: newCode('WP'),
          name,
          unit,
          specification,
          brand: brandName,
          price,
          startDate: '',
          endDate: '',
          shelves,
          url: attachments[0].url,
          attachments,
          stockQuantity: 0,
          waitOutQuantity: 0,
        }).id
      })
      if (quantity)
        step(`${workday(-6)} 1${3 + (at % 4)}:${16 + at * 8}`, () => {
          move(keeper, organizationId, materials.change(id(), { stockQuantity: quantity }), { quantity, stockType: 1 })
        })
      return id
    })
    return (when: string, ownerId: UserId, wanted: [thing: number, quantity: number][]) =>
      step(when, () => {
        const details = reserve(
          wanted.map(([thing, quantity]) => ({ materialId: made[thing](), quantity })),
          1,
          organizationId,
        )
        return give(keeper, organizationId, { ownerId, materialDistributeDetails: details })
      })
  }

  const given = stock('海澜演艺有限公司', boss, things)
  const collected = given(`${workday(-5)} 09:18`, planner, [
    [0, 2],
    [4, 2],
  ])
  const batteries = given(`${workday(-5)} 09:25`, boss, [[2, 1]])
  for (const [at, goods] of [collected, batteries].entries())
    step(`${workday(-5)} 13:${45 + at * 3}`, () => collect(boss, distributions.get(goods())!))
  given(`${workday(-2)} 10:24`, brand, [
    [0, 1],
    [1, 2],
  ])
  given(`${workday(-2)} 10:31`, boss, [
    [0, 2],
    [1, 1],
  ])
  given(`${workday(-1)} 11:12`, tech, [
    [0, 1],
    [2, 1],
  ])

  const givenAtLake = stock('海澜文旅有限公司', parkBoss, things.slice(0, 3))
  givenAtLake(`${workday(-2)} 10:40`, parkBoss, [[0, 1]])
  givenAtLake(`${workday(-1)} 10:52`, guard, [
    [0, 2],
    [2, 1],
  ])
}
