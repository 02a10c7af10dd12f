import type { Rooms } from '../../app'
import { kind, type Stored } from '../../core/records'
import { codes, refuse } from '../../core/refusal'

export const pending = 0
export const passed = 1
export const refused = 2

/** Something that one person asks and another decides, once. */
export interface Request {
  what: 'organization' | 'invitation' | 'application' | 'head'
  /** Whose place changes when it is passed. */
  userId: number
  organizationId: number
  departmentId: number | null
  /** Names as they were when it was asked. */
  originalName: string
  nowName: string
  status: number
  created: number
}

export const openRequests = ({ office }: Rooms) => {
  const requests = kind<Request>(office.store, 'request', ['organizationId status', 'userId'])

  office.notices.withState(notice => {
    const request = notice.params.request ? requests.get(notice.linkId) : undefined
    return request && { status: request.status }
  })

  const decide = (request: Stored<Request>, status: number) => {
    if (request.status !== pending) refuse('该申请已处理')
    requests.change(request.id, { status })
    return request
  }

  return {
    requests,
    decide,
    /** Decisions on departments come by the id of the notice that asked for them. */
    decideByNotice(noticeId: string, userId: number, what: Request['what'], status: number) {
      const notice = office.notices.get(noticeId, userId)
      const request = notice?.params.request ? requests.get(notice.linkId) : undefined
      if (request?.what !== what) return refuse('通知不存在', codes.notFound)
      return decide(request, status)
    },
  }
}

export type Requests = ReturnType<typeof openRequests>
