import { noticeCategories } from '~/model/rules/noticeTypes'
import type { Past } from '~/server/core/demoPast'
import type { Office } from '../../core/office'

/** Three days ago everybody had read what they were told by then. */
export const readNotices = ({ staff, notices }: Office, { step, now }: Past) =>
  step(now - 3 * 86_400_000, () => {
    for (const { id } of staff.accounts.find())
      for (const code of Object.keys(noticeCategories) as (keyof typeof noticeCategories)[])
        notices.markRead(id, null, code, { pageSize: 200 })
  })
