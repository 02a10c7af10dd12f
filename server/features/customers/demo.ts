import type { UserId } from '~/model/records/ids'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'
import type { Customers } from './storedCustomers'

type Row = [
  name: string,
  phone: string,
  gender: number | undefined,
  belongCompany: string,
  position: string,
  comment?: string,
]

const own: Record<string, Row[]> = {
  何雨桐: [
    ['沈嘉怡', '13655710236', 0, '江南日报社', '文化版记者', '首演前一周联系，喜欢后台探访的选题。'],
    ['Marc Dubois', '13916880452', 1, '', '独立摄影师'],
  ],
  吕志远: [
    ['周海宁', '13505712088', 1, '云栖国际旅行社', '采购经理', '每季度谈一次团体票，价格按座区。'],
    ['苏文静', '13738146620', 0, '西溪湿地酒店', '市场总监'],
    ['顾先生', '0571871234', undefined, '', ''],
  ],
  陈立远: [['高明远', '13805710019', 1, '省演出行业协会', '秘书长', '校园巡演的剧场由协会牵线。']],
  邓丽华: [
    ['方若琳', '13958120364', 0, '青山国际旅行社', '总经理', '灯光节期间每天两个团，票款月结。'],
    ['韩志国', '13606718825', 1, '湖滨酒店集团', '销售总监', '住店客人凭房卡入园。'],
  ],
}
/** Whose owner has left: some are handed over, the others wait. */
const left: Row[] = [
  ['范思齐', '13588030147', 0, '星河票务', '渠道主管', '合同每年三月续签。'],
  ['卢国栋', '13857190063', 1, '东城剧院', '副经理'],
  ['唐小棠', '13675880921', 0, '青禾少儿艺术中心', '校长', '寒暑假包场，至少提前两个月。'],
  ['金先生', '13906510778', 1, '', ''],
  ['Anna Weber', '13816029935', 0, '柏林青年剧团', '巡演统筹'],
]

/** Customers of some colleagues, and those that a former one left behind. */
export const furnishCustomers = (
  { staff }: Office,
  { step, now, workday }: Past,
  { add, waits, handOver }: Customers,
) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const id = (name: string) => staff.accounts.first({ name })!.id
  const record = (
    when: string,
    userId: () => UserId,
    [name, phone, gender, belongCompany, position, comment = '']: Row,
  ) =>
    step(when, () => {
      const company = staff.organizationsOf(userId())[0]?.id ?? organizationId
      return add(userId(), company, { name, phone, gender, belongCompany, position, comment }).id
    })

  const former = step(
    `${workday(-62)} 09:00`,
    () => staff.addAccount({ mobile: '13900000099', name: '贺明轩', isRealName: 1 }).id,
  )
  const ids = left.map((row, at) => record(`${workday(-60 + at * 5)} 1${at}:${20 + at * 7}`, former, row))
  for (const [number, [who, rows]] of Object.entries(own).entries())
    for (const [at, row] of rows.entries())
      record(`${workday(-8 * (rows.length - at) - number)} ${10 + number * 2}:${14 + at * 11}`, () => id(who), row)
  step(`${workday(-9)} 18:02`, () => waits(former(), organizationId))
  step(`${workday(-8)} 09:26`, () =>
    handOver(id('陈立远'), organizationId, { ids: ids.slice(0, 2).map(given => given()), inheritUserId: id('何雨桐') }),
  )
  // Who heads the group reads the figures of its companies, too.
  step(now, () => {
    const { id: _, ...chair } = staff.memberships.first({ userId: id('顾怀瑾') })!
    for (const { id: organizationId } of staff.organizations.find({ parentId: chair.organizationId }))
      staff.memberships.add({
        ...chair,
        organizationId,
        departmentId: null,
        heads: undefined,
        roles: ['ROLE_GENERAL_MANAGER'],
      })
  })
}
