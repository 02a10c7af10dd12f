import type { NoticeRecord } from '~/model/records/notices'
import { getDate } from '~/model/rules/days'
import type { Store } from './database'
import { kind, type Stored } from './records'

export const categories = {
  APPROVAL: '审批',
  APPLICATION: '申请',
  NOTICE: '通知',
  SYSTEMNOTICE: '系统通知',
  BULLETIN: '公告',
  STAFFASSISTANT: '人事助手',
  MEETINGINVITATION: '会议邀请',
  MEETINGROOM: '会议室',
  ITINERARY: '行程',
  CLOCKED: '打卡',
  PROJECTAPPROVAL: '项目审批',
  PROGRESSAPPROVAL: '进度审批',
  PERSONNELAPPROVAL: '人员审批',
  ARCHIVESAPPROVAL: '档案审批',
  FINANCIALAPPROVAL: '财务审批',
  CONTRACTAPPROVAL: '合同审批',
  RISKAPPROVAL: '风险审批',
  DAILYAPPROVAL: '日志审批',
}

export type Category = keyof typeof categories

/** One row per receiver. */
export interface Notice extends Omit<NoticeRecord, 'id' | 'paramsJSON'> {
  userId: number
  typeCode: Category
  params: Record<string, unknown>
  read: boolean
}

type Said = Pick<Notice, 'typeCode' | 'name'> & Partial<Omit<Notice, 'userId' | 'read'>>

export const openNotices = (store: Store) => {
  const all = kind<Notice>(store, 'notice', ['userId typeCode', 'userId read', 'linkId'])
  const rows = kind<{ userId: number; code: Category }>(store, 'notice category', ['userId'])
  const told = new WeakMap<object, NoticeRecord>()
  const states: ((notice: Stored<Notice>) => Record<string, unknown> | undefined)[] = []

  return {
    all,

    /** What a notice says of its subject is as old as the notice; features tell here how things stand now. */
    withState: (state: (typeof states)[number]) => void states.push(state),

    send(userIds: Iterable<number>, said: Said): Stored<Notice>[] {
      return [...new Set(userIds)].map(userId =>
        all.add({
          linkId: null,
          approvalType: null,
          targetType: null,
          operateType: null,
          ifInvite: 0,
          ifUrging: 0,
          projectId: 1,
          organizationId: null,
          createTime: getDate(),
          params: {},
          ...said,
          userId,
          read: false,
        }),
      )
    },

    record(notice: Stored<Notice>): NoticeRecord {
      const now = states.flatMap(state => state(notice) ?? [])
      if (!now.length && told.has(notice)) return told.get(notice)!
      const { userId: _, params, read: __, ...fields } = notice
      const record = { ...fields, paramsJSON: JSON.stringify(Object.assign({}, params, ...now)) }
      // What nobody can change any more is told the same way each time.
      if (!now.length && Object.isFrozen(notice)) told.set(notice, Object.freeze(record))
      return record
    },

    markRead(seen: Stored<Notice>[]) {
      for (const { id, read } of seen) if (!read) all.change(id, { read: true })
    },

    /** The id under which a category's notices are deleted together. */
    rowOf(userId: number, code: Category) {
      return rows.first({ userId, code }) ?? store.atomic(() => rows.add({ userId, code }))
    },
    row: (id: unknown) => rows.get(id),
  }
}

export type Notices = ReturnType<typeof openNotices>
