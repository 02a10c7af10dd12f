import { timestampToDateTimeString } from '~/model/rules/dates'
import type { Office } from '../../core/office'
import { kind } from '../../core/data/records'
import { everybody } from './bulletins'

/** Two bulletins, a payslip to sign, and pay that is ready for its release. */
export const furnishStaff = (
  { staff, store, notices }: Office,
  { bulletins, readings }: ReturnType<typeof import('./bulletins').serveBulletins>,
) => {
  const organizationId = staff.organizations.first({ name: '海澜演艺有限公司' })!.id
  const [boss, head] = ['陈立远', '林晓雯'].map(name => staff.accounts.first({ name })!)
  const people = staff.people(organizationId)
  const readers = people.map(({ userId }) => userId)
  const ago = (days: number) => timestampToDateTimeString(Date.now() - days * 86_400_000)
  const texts: [days: number, title: string, author: string, content: string][] = [
    [
      12,
      '关于启用新版安全检票流程的通知',
      '演出运营部',
      '自下周一起，海澜大剧院所有场次启用新版检票流程。请各班组提前四十五分钟到岗，检查闸机与手持设备，并在值班表上签字。',
    ],
    [
      3,
      '元旦假期值班安排',
      '总经理办公室',
      '元旦期间剧院照常演出，请各部门按值班表安排人员，遇突发情况先联系当日值班经理。祝大家节日愉快！',
    ],
  ]
  for (const [days, title, authorName, content] of texts) {
    const bulletin = bulletins.add({
      organizationId,
      userId: boss.id,
      title,
      authorName,
      content,
      createTime: ago(days),
      attachments: [],
      visible: [everybody],
    })
    readings.read(bulletin.id, 60 - days)
    for (const userId of readers.slice(0, 20 - days)) readings.like(userId, bulletin.id)
    notices.send(readers, {
      typeCode: 'BULLETIN',
      name: title,
      asks: false,
      linkId: bulletin.id,
      organizationId,
      createTime: ago(days),
      params: { title, content, authorName, createTime: Date.now() - days * 86_400_000 },
    })
  }

  const drafts = kind<object>(store, 'wages draft', ['organizationId userId'])
  const slips = kind<object>(store, 'payslip', ['userId', 'organizationId title'])
  const month = new Date(Date.now() - 15 * 86_400_000).getMonth() + 1
  for (const [at, { userId, account, departmentId }] of people.slice(0, 8).entries()) {
    const [basic, merit, held] = [7000 + at * 500, 1200 + at * 130, 1900 + at * 90]
    const money = (value: number) => value.toFixed(2)
    const amounts = {
      basicSalary: money(basic),
      meritPay: money(merit),
      trafficSubsidy: '300.00',
      payableSalary: money(basic + merit + 300),
      withholdPension: money(held * 0.5),
      withholdMedical: money(held * 0.15),
      withholdHousingFund: money(held * 0.35),
      withholdSubtotal: money(held),
      leftAmount: money(basic + merit + 300 - held),
    }
    const draft = drafts.add({ userId, organizationId, amounts, by: head.id })
    if (at > 3) continue
    const title = `${month}月工资条`
    const slip = slips.add({
      userId,
      organizationId,
      amounts,
      by: head.id,
      title,
      releaseTime: ago(8),
      userName: account.name,
      departmentName: staff.departments.get(departmentId)?.name ?? '',
    })
    drafts.change(draft.id, { released: { slip: slip.id } })
    notices.send([userId], {
      typeCode: 'STAFFASSISTANT',
      name: title,
      asks: true,
      linkId: slip.id,
      organizationId,
      createTime: ago(8),
      params: { title, name: account.name, status: 0, createTime: Date.now() - 8 * 86_400_000 },
    })
  }
}
