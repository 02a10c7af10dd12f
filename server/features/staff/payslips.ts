import { isDeepStrictEqual } from 'node:util'
import { personnelApi } from '~/model/api'
import { personnelBodies } from '~/model/bodies/staff'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { nowText, timestampToDateTimeString } from '~/model/rules/dates'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { kind, nextId, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { inTurns } from '../../core/jobs/inTurns'
import { receiveOne } from '../files'

type Amounts = Record<string, string | undefined>
interface Slip {
  userId: UserId
  organizationId: OrganizationId
  amounts: Amounts
  /** Who wrote these figures. */
  by: UserId
}
interface Draft extends Slip {
  /** Its revision, which grows with every change: whoever still sees earlier figures is told. */
  turn?: number
  /** The last payslip made of it, and the figures that it took. */
  released?: { slip: number; turn?: number }
}
interface Released extends Slip {
  title: string
  releaseTime: string
  userName: string
  departmentName: string
  signature?: number
}
const manager = 'ROLE_HUMAN_MANAGER'
const day = 86_400_000
/** So long the last pay of a leaver may take. */
const settles = 62 * day
/** So long a payslip may be sent again with other figures, until its owner has signed it. */
const mends = 14 * day

/** As forms say them: a zero is an empty field. */
const filledIn = (amounts: Amounts) =>
  Object.fromEntries(Object.entries(amounts).filter(([, amount]) => Number(amount)))
const withoutEmptied = (amounts: Amounts) =>
  Object.fromEntries(Object.entries(amounts).filter(([, amount]) => amount !== undefined))

/** Pay: a draft for each employee, of which a release makes copies that nobody changes any more. */
export const servePayslips = ({ office, serve, uploads }: FeatureContext) => {
  const { staff, store, notices } = office
  const drafts = kind<Draft>(store, 'wages draft', ['organizationId userId'])
  const slips = kind<Released>(store, 'payslip', [
    'userId',
    'organizationId title',
    'organizationId signature userId releaseTime title',
  ])

  store.steps([
    {
      name: 'last payslips',
      run() {
        for (const { id, userId, organizationId, amounts, turn } of drafts.find()) {
          const slip = slips.first({ userId, organizationId }, '-id')
          if (slip)
            drafts.change(id, {
              released: { slip: slip.id, turn: JSON.stringify(slip.amounts) === JSON.stringify(amounts) ? turn : -1 },
            })
        }
      },
    },
  ])

  /** Who is paid: leavers, too, for a while. */
  const payees = (organizationId: OrganizationId) => [
    ...staff.people(organizationId),
    ...staff.absent(organizationId, Date.now() - settles),
  ]
  const goneText = (userIds: UserId[], organizationId: OrganizationId) =>
    `${staff.nameIn(userIds[0], organizationId)}${userIds.length > 1 ? `等${userIds.length}人` : ''}已不在组织机构中`

  notices.withState(notice => {
    const slip = notice.typeCode === 'STAFFASSISTANT' ? slips.get(notice.linkId) : undefined
    return slip && { status: slip.signature ? 1 : 0 }
  })

  const employee = (
    { here, belongs }: Pick<Asked, 'here' | 'belongs'>,
    userId: UserId,
    organizationId?: OrganizationId,
  ) => {
    const place = organizationId ? belongs(organizationId) : here()
    if (place !== here()) refuse('权限不足', codes.noRight)
    return (
      staff.membership(userId, place) ??
      staff.absent(place, Date.now() - settles).find(person => person.userId === userId) ??
      refuse(goneText([userId], place))
    )
  }

  /**
   * `seen` is the revision that a form showed: its sums were added up by hand, and fit no figure that somebody else has
   * changed since. What the same person has changed in another form stays.
   */
  const change = (
    { id, turn: revision = 0, by, amounts: before, released }: Stored<Draft>,
    changes: () => Amounts,
    userId: UserId,
    { seen }: { seen: number | undefined },
  ) => {
    if (by && by !== userId && seen !== undefined && seen !== revision)
      refuse(`${staff.accounts.get(by)?.name ?? '其他管理员'}刚刚修改过，请返回后重新打开`)
    const [amounts, turn] = [withoutEmptied({ ...before, ...changes() }), revision + 1]
    // A slip that was mended leaves the figures of the last payslip.
    const isMended = released && released.turn !== -1 && isDeepStrictEqual(slips.get(released.slip)?.amounts, amounts)
    drafts.change(id, { amounts, turn, by: userId, ...(isMended ? { released: { ...released, turn } } : {}) })
  }

  const announce = (
    { id, userId, organizationId, title, userName: name }: Stored<Released>,
    { canWait = false } = {},
  ) =>
    notices.send([userId], {
      typeCode: 'STAFFASSISTANT',
      name: title,
      asks: true,
      canWait,
      linkId: id,
      organizationId,
      params: { title, name, status: 0, createTime: Date.now() },
    })
  // What asked for a signature has gone with their other notices.
  staff.whenLeaving('payslips to sign', ({ userId, organizationId }) => {
    for (const slip of slips.find({ userId, organizationId })) {
      if (slip.signature) continue
      notices.withdraw(slip.id)
      announce(slip, { canWait: true })
    }
  })

  const takeBack = ({ id, userId, organizationId }: Stored<Released>) => {
    slips.remove(id)
    notices.withdraw(id)
    const [draft, before] = [drafts.first({ userId, organizationId }), slips.first({ userId, organizationId }, '-id')]
    // Its figures are still to go out.
    if (draft?.released?.slip === id) drafts.change(draft.id, { released: before && { slip: before.id, turn: -1 } })
  }
  const ago = (time: number) => timestampToDateTimeString(Date.now() - time)
  /** Next year's December has the same title. */
  const ofTitle = (organizationId: OrganizationId, title: string, userId?: UserId[]) =>
    slips.find({ organizationId, title, userId, releaseTime: { from: ago(180 * day) } })
  /** Nobody sends it again: its owner counts with it. */
  const isFinal = ({ signature, releaseTime }: Pick<Released, 'signature' | 'releaseTime'>) =>
    !!signature || releaseTime < ago(mends)
  /** Names as they were when it was pressed, and the figures of now. */
  const release = office.resumableWork(
    'payslips',
    25,
    (
      people: Pick<Released, 'userId' | 'userName' | 'departmentName'>[],
      about: Pick<Released, 'title' | 'organizationId' | 'by' | 'releaseTime'>,
    ) => {
      const { organizationId, title, releaseTime } = about
      const userIds = people.map(({ userId }) => userId)
      const known = new Map(ofTitle(organizationId, title, userIds).map(slip => [slip.userId, slip]))
      for (const { userId, userName, departmentName } of people) {
        const former = known.get(userId)
        // They were quicker than the correction, or a later press was.
        if (former && (isFinal(former) || former.releaseTime > releaseTime)) continue
        if (former) takeBack(former)
        const draft = drafts.first({ userId, organizationId })!
        const slip = slips.add({ ...about, userId, userName, departmentName, amounts: draft.amounts })
        drafts.change(draft.id, { released: { slip: slip.id, turn: draft.turn } })
        announce(slip)
      }
    },
  )

  const nameOfCompany = (id: OrganizationId) => staff.organizations.get(id)?.name ?? ''

  serve(personnelApi, personnelBodies, {
    queryuser: {
      role: manager,
      secret: true,
      run({ query, here }) {
        const organizationId = here()
        const one = Number(query.userId) || undefined
        const organizationName = staff.organizations.get(organizationId)!.name
        const everybody = payees(organizationId)
        const placeName = staff.placeNames(everybody)
        const wanted = everybody.filter(({ userId }) => !one || userId === one)
        return inTurns('everybody’s pay', wanted, 200, some => {
          const userIds = some.map(({ userId }) => userId)
          const known = new Map(drafts.find({ organizationId, userId: userIds }).map(draft => [draft.userId, draft]))
          const last = new Map(
            slips
              .find({ id: [...known.values()].flatMap(({ released }) => released?.slip ?? []) })
              .map(slip => [slip.id, slip]),
          )
          const unsigned = new Map<UserId, Pick<Released, 'title' | 'releaseTime'>[]>()
          for (const { userId, ...slip } of slips
            .sums(['userId', 'releaseTime', 'title'], [], { organizationId, signature: null, userId: userIds })
            .sort((one, other) => one.releaseTime.localeCompare(other.releaseTime)))
            unsigned.set(userId, [...(unsigned.get(userId) ?? []), slip])
          return some.map(place => {
            const { userId, account } = place
            const draft = known.get(userId)
            const slip = last.get(draft?.released?.slip ?? 0)
            const toSign = unsigned.get(userId)
            return {
              userId,
              name: account.name,
              avatar: account.avatar,
              organizationName,
              departmentName: placeName(place),
              organizationId,
              projectId: 1,
              ...('time' in place ? { hasLeft: true } : {}),
              ...(draft?.released && draft.released.turn === draft.turn ? { isSame: true } : {}),
              ...(slip ? { last: { id: slip.id, title: slip.title, ifSigned: slip.signature ? 1 : 0 } } : {}),
              unsigned: toSign?.map(({ title }) => title),
              replaceable: toSign
                ?.filter(slip => !isFinal(slip))
                .map(({ title, releaseTime }) => ({ title, releaseTime })),
              personWages: draft ? { id: draft.id, turn: draft.turn ?? 0, ...draft.amounts } : null,
            }
          })
        })
      },
    },
    addwages: {
      role: manager,
      run: asked => {
        const { userId, organizationId, turn: _, ...amounts } = asked.body
        const place = employee(asked, userId, organizationId)
        const own = { userId, organizationId: place.organizationId }
        const known = drafts.first(own)
        // Its form was opened when there was none yet.
        if (known) change(known, () => filledIn(amounts), asked.user.id, { seen: 0 })
        else drafts.add({ ...own, amounts, by: asked.user.id, turn: 1 })
        return done('添加成功！')
      },
    },
    putwages: {
      role: manager,
      run: asked => {
        const draft = drafts.get(asked.params.id) ?? refuse('工资条不存在', codes.notFound)
        employee(asked, draft.userId, draft.organizationId)
        const changes = () => {
          const { userId: _, organizationId: __, turn: ___, ...amounts } = asked.changes(filledIn(draft.amounts))
          return amounts
        }
        change(draft, changes, asked.user.id, { seen: asked.body.turn })
        return done('修改成功！')
      },
    },
    sendwages: {
      role: manager,
      run: asked => {
        const { title, personWagesDtos } = asked.body
        const chosen = new Set(personWagesDtos.map(entry => entry.userId))
        const organizationId = asked.here()
        const served = new Set(
          ofTitle(organizationId, title)
            .filter(slip => chosen.has(slip.userId) && isFinal(slip))
            .map(({ userId }) => userId),
        )
        const wanted = [...chosen].filter(userId => !served.has(userId))
        if (!wanted.length) {
          const [first] = served
          refuse(
            `${staff.nameOf(first)}${served.size > 1 ? `等${served.size}人` : ''}已收到同名工资条，请取消选择或更换标题`,
          )
        }
        const people = new Map(payees(organizationId).map(person => [person.userId, person]))
        const gone = wanted.filter(userId => !people.has(userId))
        if (gone.length) refuse(`${goneText(gone, organizationId)}，请重新选择`)
        const written = new Set(drafts.find({ organizationId }).map(({ userId }) => userId))
        const released = wanted.map(userId => {
          const { account, departmentId } = people.get(userId)!
          if (!written.has(userId)) refuse(`${account.name}的工资条未填写`)
          const departmentName = staff.departments.get(departmentId)?.name ?? ''
          return { userId, userName: account.name, departmentName }
        })
        release(nextId(store), released, { title, organizationId, by: asked.user.id, releaseTime: nowText() })
        return done(served.size ? `发送成功！另有${served.size}人已收到同名工资条，未重复发送` : '发送成功！')
      },
    },

    delwages: {
      role: manager,
      run({ params, here }) {
        const slip = slips.get(params.id)
        if (slip?.organizationId !== here()) return refuse('工资条不存在', codes.notFound)
        if (slip.signature) refuse(`${slip.userName}已确认该工资条，无法撤回`)
        takeBack(slip)
        return done('撤回成功！')
      },
    },

    queryownwageslist: {
      anybody: true,
      run: ({ user }) =>
        slips.find({ userId: user.id }, '-id').map(({ id, title, releaseTime, organizationId, signature }) => ({
          id,
          title,
          releaseTime,
          organizationName: nameOfCompany(organizationId),
          ifSigned: signature ? 1 : 0,
        })),
    },
    queryownwagesdetail: {
      anybody: true,
      run({ params, user }) {
        const slip = slips.get(params.id) ?? refuse('工资条已撤回', codes.notFound)
        if (slip.userId !== user.id && !staff.rolesOf(user.id, slip.organizationId).includes(manager))
          refuse('权限不足', codes.noRight)
        const { id, title, releaseTime, userName, departmentName, signature, amounts } = slip
        const organizationName = nameOfCompany(slip.organizationId)
        return {
          ...{ id, title, releaseTime, organizationName, userName, departmentName },
          ifSigned: signature ? 1 : 0,
          ...amounts,
        }
      },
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
      if (slip?.userId !== saved.userId) return refuse('工资条已撤回', codes.notFound)
      if (slip.signature) refuse('该工资条已确认')
      slips.change(slip.id, { signature: saved.id })
      notices.settle(slip.id)
    })
    return { code: 0, msg: '确认成功！', data: true }
  })
}
