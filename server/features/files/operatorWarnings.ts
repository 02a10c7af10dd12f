import { statSync } from 'node:fs'
import { join } from 'node:path'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { formatDate } from '~/model/rules/dates'
import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { superAdmin } from '../../core/people/staff'
import { certificateEnds } from '../../core/settings'

const week = 7 * 86_400_000

/** Whoever runs the company hears of a full disk, of missing backups, and of a certificate that ends. */
export const warnOperators = ({ office }: Pick<FeatureContext, 'office'>) => {
  const { staff, notices } = office
  const told = new Map<string, number>()
  /** What the operator has to mend, once a week as long as it lasts. */
  const warn = (about: string, name: string) => {
    if (Date.now() < (told.get(about) ?? -Infinity) + week) return
    office.after(() => told.set(about, Date.now()))
    notices.send(staff.holders(undefined, superAdmin, 'ROLE_ORGANIZATION_MANAGER'), {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.news,
      name,
      asks: false,
      params: { createTime: Date.now() },
    })
  }
  const look = () => {
    const free = office.files.freeShare()
    if (free <= 0.15) warn('room', `服务器存储空间仅剩${Math.floor(free * 100)}%，请联系运维人员扩容`)
    // Written by each backup that has arrived; whoever makes none has none to miss.
    const backup = statSync(join(office.settings.data, 'backup.json'), { throwIfNoEntry: false })
    const days = backup && Math.floor((Date.now() - backup.mtimeMs) / 86_400_000)
    if (days && days >= 3) warn('backup', `服务器数据已${days}天没有备份，请联系运维人员处理`)
    const end = certificateEnds(office.settings)
    if (end) warn('certificate', `服务器证书${formatDate(end)}到期，之后所有手机都无法连接，请联系运维人员更换`)
  }
  office.scheduledJobs.at('room on the disk', {
    run: span => void (daysAt('09:00', span).length && look()),
  })
}
