import { z } from 'zod'
import { personnelApi } from '~/model/api'
import { count, id, maybeId, text } from '~/model/records/wire'
import { getDate, timestampToDateTimeString } from '~/model/rules/days'
import { wageFields } from '~/model/rules/staff'
import type { Rooms } from '../../app'
import { schemaOf } from '../../core/fields'
import { type Asked, checked, done } from '../../core/http'
import { kind, type Stored } from '../../core/records'
import { codes, refuse } from '../../core/refusal'
import { receiveOne } from '../files'

type Amounts = Record<string, string | undefined>
interface Slip {
  userId: number
  organizationId: number
  amounts: Amounts
  /** Who wrote these figures. */
  by: number
}
interface Draft extends Slip {
  /** Grows with every change: whoever still sees earlier figures is told. */
  turn?: number
}
interface Released extends Slip {
  title: string
  releaseTime: string
  userName: string
  departmentName: string
  signature?: number
}
const manager = 'ROLE_HUMAN_MANAGER'

/** Pay: a draft for each employee, of which a release makes copies that nobody changes any more. */
export const serveWages = ({ office, serve, uploads }: Rooms) => {
  const { staff, store, notices } = office
  const drafts = kind<Draft>(store, 'wages draft', ['organizationId userId'])
  const slips = kind<Released>(store, 'payslip', ['userId', 'organizationId title'])

  notices.withState(notice => {
    const slip = notice.typeCode === 'STAFFASSISTANT' ? slips.get(notice.linkId) : undefined
    return slip && { status: slip.signature ? 1 : 0 }
  })

  const amountsOf = schemaOf(wageFields)
  const body = z.looseObject({ userId: id, organizationId: maybeId, turn: count() }).transform(({ userId, organizationId, turn, ...more }, context) => {
    const read = amountsOf.safeParse(more)
    if (read.success) return { userId, organizationId, turn, amounts: read.data as Amounts }
    context.addIssue({ code: 'custom', message: read.error.issues[0].message })
    return z.NEVER
  })
  const employee = ({ needs, here, belongs }: Asked, userId: number, organizationId?: number) => {
    needs(manager)
    const place = organizationId ? belongs(organizationId) : here()
    if (place !== here()) refuse('权限不足', codes.noRight)
    return staff.membership(userId, place) ?? refuse('该员工不在组织机构中')
  }

  const change = (draft: Stored<Draft>, amounts: Amounts, by: number, seen?: number) => {
    const { turn = 0, by: before } = draft
    if (seen !== undefined && seen !== turn && before !== by) refuse(`${staff.accounts.get(before)?.name ?? '其他人'}刚修改过该工资条，请返回后重新打开`)
    drafts.change(draft.id, { amounts, by, turn: turn + 1 })
  }

  serve(personnelApi, {
    queryuser: {
      secret: true,
      run({ query, needs, here }) {
        needs(manager)
        const organizationId = here()
        const one = Number(query.userId) || undefined
        const known = new Map(drafts.find({ organizationId, userId: one }).map(draft => [draft.userId, draft]))
        const organizationName = staff.organizations.get(organizationId)!.name
        const people = staff.people(organizationId).filter(({ userId }) => !one || userId === one)
        return people.map(({ userId, account }) => {
          const draft = known.get(userId)
          return { userId, name: account.name, avatar: account.avatar, organizationName, organizationId, projectId: 1, personWages: draft ? { id: draft.id, turn: draft.turn ?? 0, ...draft.amounts } : null }
        })
      },
    },
    addwages: checked(body, asked => {
      const { userId, organizationId, amounts } = asked.body
      const place = employee(asked as unknown as Asked, userId, organizationId)
      const own = { userId, organizationId: place.organizationId }
      const known = drafts.first(own)
      if (known) change(known, amounts, asked.user.id, 0)
      else drafts.add({ ...own, amounts, by: asked.user.id, turn: 1 })
      return done('添加成功！')
    }),
    putwages: checked(body, asked => {
      const draft = drafts.get(asked.params.id) ?? refuse('工资条不存在', codes.notFound)
      employee(asked as unknown as Asked, draft.userId, draft.organizationId)
      change(draft, asked.body.amounts, asked.user.id, asked.body.turn)
      return done('修改成功！')
    }),
    sendwages: checked(
      z.object({ title: text(60, '请输入工资条标题！'), personWagesDtos: z.array(z.looseObject({ userId: id, organizationId: maybeId })).min(1, '请选择发放成员！').max(10_000) }),
      asked => {
        const { title, personWagesDtos } = asked.body
        asked.needs(manager)
        const wanted = new Set(personWagesDtos.map(entry => entry.userId))
        // Next year's December has the same title.
        const lately = timestampToDateTimeString(Date.now() - 180 * 86_400_000)
        const served = slips.find({ organizationId: asked.here(), title, releaseTime: { from: lately } }).filter(({ userId }) => wanted.has(userId))
        if (served.length) refuse(`${served[0].userName}${served.length > 1 ? `等${served.length}人` : ''}已收到该工资条，请更换标题`)
        for (const userId of wanted) {
          const place = employee(asked as unknown as Asked, userId)
          const { organizationId } = place
          const name = staff.accounts.get(userId)!.name
          const draft = drafts.first({ userId, organizationId }) ?? refuse(`${name}的工资条未填写`)
          const slip = slips.add({
            userId, organizationId, title, amounts: draft.amounts, by: asked.user.id,
            releaseTime: getDate(), userName: name, departmentName: staff.departments.get(place.departmentId)?.name ?? '',
          })
          notices.send([userId], { typeCode: 'STAFFASSISTANT', name: title, linkId: slip.id, organizationId, params: { title, name, status: 0, createTime: Date.now() } })
        }
        return done('发送成功！')
      },
    ),

    queryownwageslist: ({ user }) => slips.find({ userId: user.id }, '-id').map(({ id, title, releaseTime }) => ({ id, title, releaseTime })),
    queryownwagesdetail({ params, user }) {
      const slip = slips.get(params.id) ?? refuse('工资条不存在', codes.notFound)
      if (slip.userId !== user.id && !staff.rolesOf(user.id, slip.organizationId).includes(manager)) refuse('权限不足', codes.noRight)
      const { id, title, releaseTime, userName, departmentName, signature, amounts } = slip
      return { id, title, releaseTime, userName, departmentName, ifSigned: signature ? 1 : 0, ...amounts }
    },
  })

  uploads.post('/api/v1/person/wages/sign', async request => {
    let slipId = ''
    const about = (fields: Record<string, string>, { mimetype }: { mimetype: string }) => {
      if (mimetype !== 'image/png') refuse('请上传签名图片')
      // The field's name ends in a blank.
      slipId = fields['personWagesId '] ?? fields.personWagesId
      return { bizCode: 'sign', secret: true }
    }
    await receiveOne({ office }, request, about, saved => {
      const slip = slips.get(slipId)
      if (slip?.userId !== saved.userId) return refuse('工资条不存在', codes.notFound)
      if (slip.signature) refuse('该工资条已确认')
      slips.change(slip.id, { signature: saved.id })
      notices.touch(slip.id)
    })
    return { code: 0, msg: '确认成功！', data: true }
  })
}
