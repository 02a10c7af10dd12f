import type { OrganizationId, UserId } from '~/model/records/ids'
import { formatDate, getFormattedDate, readMoment } from '~/model/rules/dates'
import { departure, entry, regular, transfer } from '~/model/rules/applicationTypes'
import { dayAfter } from '~/model/rules/dayMinutes'
import { passed, pending } from '~/model/rules/decisionStates'
import { noDepartment } from '~/model/rules/departmentTree'
import { isMobile } from '~/model/rules/mobileNumbers'
import { isName, plainName } from '~/model/rules/nameSearch'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { fullTime, permanent } from '~/model/rules/personnelFileFields'
import type { FeatureContext } from '../../core/featureContext'
import type { Step } from '../../core/decisions/whoDecides'
import { chosenIn, dayIn, type Filed, paramOf } from '../../core/decisions/applicationEffects'
import { kind, type Stored } from '../../core/data/records'
import { changeNumber, comesBack } from '../../core/people/phoneNumbers'
import { refuse } from '../../core/refusal'
import { freeNumbersOfLeavers } from './freedNumbers'
import type { JoinRequests } from './joinRequests'

/** An approved entry, regularisation, transfer or departure, until its day. */
interface Change {
  type: number
  date: string
  applicationId: number
  userId: UserId
  organizationId: OrganizationId
  approvers: number[]
  /** An entry to which somebody agreed who may let people in; they may hold another post on its day. */
  isGranted?: boolean
  /** An entry of somebody who works for another company: nobody takes them from there unasked. */
  offeredTo?: number
  offeredUntil?: string
  /** The departure that it put off, or brought forward: it holds again if this one is taken back. */
  replaced?: Change
  status: number
}
/** So many days an offer stands, and somebody is waited for. */
const patience = 90
const days: Record<number, string> = {
  [entry]: 'joinDate',
  [regular]: 'toRegularWorker',
  [transfer]: 'transferDate',
  [departure]: 'leaveOfficeDate',
}

/** Who lets somebody in knows who they are. */
const vouchedAs = (application: Filed) => ({
  name: paramOf(application, 'employeeName'),
  isRealName: 1,
  isVouched: true,
})

/** What approved applications change in who works where, on the day that they name. */
export const bindJobChanges = ({ office }: Pick<FeatureContext, 'office'>, people: JoinRequests) => {
  const { joins, letIn, welcome, requests, settle, passOn, leave: endRequests } = people
  const { staff, store, applicationEffects, notices, scheduledJobs } = office
  const { accounts, departments, memberships, membership } = staff
  const changes = kind<Change>(store, 'staff change', ['status date', 'offeredTo organizationId'])
  const applications = kind<Filed>(store, 'application')
  store.steps([
    {
      name: 'places left before',
      run() {
        for (const { userId, organizationId, date } of changes.find({ status: passed, type: departure }))
          if (!membership(userId, organizationId) && !staff.left.first({ userId, organizationId }))
            staff.left.add({
              userId,
              organizationId,
              departmentId: null,
              roles: [],
              employeeType: fullTime,
              status: permanent,
              joined: 0,
              time: readMoment(`${date} 23:59:59`).getTime(),
              // Those versions left them there.
              undone: ['chat groups'],
            })
      },
    },
    {
      name: 'names that entries gave',
      run() {
        for (const { applicationId, organizationId } of changes.find({ status: passed, type: entry })) {
          const application = applications.get(applicationId)
          const account = application && accounts.first({ mobile: paramOf(application, 'mobile') })
          if (account && !account.isRealName && membership(account.id, organizationId))
            accounts.change(account.id, vouchedAs(application))
        }
      },
    },
  ])

  const tell = (organizationId: OrganizationId, name: string, others: number[] = []) =>
    notices.send([...staff.deciders(organizationId).userIds, ...others], {
      typeCode: 'NOTICE',
      name,
      asks: false,
      approvalType: noticeTypes.news,
      organizationId,
      params: { createTime: Date.now() },
    })

  /** Earlier forms sent names alone: only one that is there once says who is meant. */
  const only = <T>(found: T[]) => (found.length === 1 ? found[0] : undefined)
  /** `null`: directly under the organization; `undefined`: there is no such department. */
  const departmentIn = (application: Filed, code: string) => {
    const [organizationId, name, id] = [
      application.organizationId!,
      paramOf(application, code),
      chosenIn(application, code),
    ]
    if (name === noDepartment) return null
    const found = id ? departments.get(id) : only(departments.find({ organizationId, name }))
    return found?.organizationId === organizationId ? found.id : undefined
  }
  const superiorIn = (application: Filed, code: string) => {
    const [people, name, id] = [
      staff.people(application.organizationId!),
      paramOf(application, code),
      chosenIn(application, code),
    ]
    return (
      id
        ? people.find(({ userId }) => userId === id)
        : name
          ? only(people.filter(({ account }) => account.name === name))
          : undefined
    )?.userId
  }
  /** What an approval couldn't settle is left to the managers. */
  const leaveOpen = (
    application: Filed,
    event: string,
    { department, superior }: { department: string; superior: string },
  ) => {
    for (const [code, found, what] of [
      [department, departmentIn, '部门'],
      [superior, superiorIn, '直属上级'],
    ] as const) {
      const name = paramOf(application, code)
      if (name && found(application, code) === undefined)
        tell(application.organizationId!, `${event}，但未找到${what}“${name}”，请手动设置`)
    }
  }

  /** Any colleague may be named as approver: only managers and HR settle who works where. */
  const letsIn = (organizationId: OrganizationId) => (id: number) =>
    staff.runs(id, organizationId)(organizationId) || staff.rolesOf(id, organizationId).includes('ROLE_HUMAN_MANAGER')

  /** What people tell of themselves stays theirs. */
  const accountOf = (application: Filed) => {
    const mobile = paramOf(application, 'mobile')
    const name = paramOf(application, 'employeeName')
    const known = accounts.first({ mobile }) ?? comesBack(office, mobile, name)
    if (known) return known
    const made = staff.addAccount({ mobile, name })
    staff.changeFile(made.id, { gender: paramOf(application, 'gender') === '1' ? 1 : 0 })
    return made
  }

  const offer = (offeredTo: UserId, id: number) => {
    const offeredUntil = dayAfter(getFormattedDate(), patience)
    const { organizationId } = changes.change(id, { isGranted: true, offeredTo, offeredUntil })
    const { name: companyName } = staff.organizations.get(organizationId)!
    notices.send([offeredTo], {
      typeCode: 'NOTICE',
      name: `${companyName}已同意您入职，提交加入申请后生效`,
      asks: true,
      until: readMoment(`${offeredUntil} 23:59:59`).getTime(),
      linkId: id,
      params: { isOffer: true, companyName, createTime: Date.now() },
    })
  }

  const enter = (change: Stored<Change>, application: Stored<Filed>) => {
    const { organizationId, approvers, isGranted = approvers.some(letsIn(organizationId)), date, offeredTo } = change
    const param = (code: string) => paramOf(application, code)
    const { id, isRealName } = accounts.get(offeredTo) ?? accountOf(application)
    const departmentId = departmentIn(application, 'department')
    const place = {
      departmentId: departmentId ?? null,
      position: param('position'),
      employeeType: Number(param('employeeType')),
      firstDay: date,
      superiorId: superiorIn(application, 'directSuperior'),
    }
    if (isGranted) {
      if (!people.isFree(id, organizationId)) return offer(id, change.id)
      // Whoever has looked in before their first day is still called by their number.
      if (!isRealName) accounts.change(id, vouchedAs(application))
      const isNew = !membership(id, organizationId)
      letIn(id, organizationId, place)
      if (isNew) welcome(id, organizationId)
      leaveOpen(application, `${param('employeeName')}已入职`, { department: 'department', superior: 'directSuperior' })
    } else if (!membership(id, organizationId)) {
      const isOwn = people.hasAsked(id, organizationId)
      const asked = joins.ask({
        what: 'organization',
        userId: id,
        organizationId,
        departmentId: null,
        originalName: '',
        nowName: staff.organizations.get(organizationId)!.name,
        status: pending,
        created: Date.now(),
      })
      requests.change(asked.id, isOwn ? { place } : { place, entryId: change.id })
    }
  }

  people.enter = entryId => {
    const change = changes.change(entryId, { isGranted: true })
    const application = applications.get(change.applicationId)
    if (application) enter(change, application)
  }

  const leave = ({ userId, organizationId }: Pick<Change, 'userId' | 'organizationId'>) => {
    const place = membership(userId, organizationId)
    if (!place) return
    memberships.remove(place.id)
    endRequests(place)
    // Should they come back, an old transfer doesn't follow them.
    for (const { id, type } of changes.find({ status: pending, userId, organizationId }))
      if (type !== entry) changes.remove(id)
    for (const { id } of memberships.find({ organizationId, superiorId: userId }))
      memberships.change(id, { superiorId: undefined })
    staff.changed(userId)
  }

  const carryOut = (change: Stored<Change>) => {
    changes.change(change.id, { status: passed })
    const application = applications.get(change.applicationId)
    if (!application) return
    const { type, userId, organizationId } = change
    if (type === entry) return enter(change, application)
    if (type === departure) return leave(change)
    const place = membership(userId, organizationId)
    if (!place) return
    if (type === regular) return void memberships.change(place.id, { status: permanent })
    const departmentId = departmentIn(application, 'newDepartment')
    if (departmentId) settle(place)
    const superiorId = superiorIn(application, 'newDirectSuperior')
    memberships.change(place.id, {
      // The superior of before isn't theirs any more: unless one is named, the new department's head is.
      ...(departmentId !== undefined && departmentId !== place.departmentId
        ? { departmentId, heads: [], superiorId }
        : {}),
      ...(superiorId ? { superiorId } : {}),
      ...(paramOf(application, 'position') ? { position: paramOf(application, 'position') } : {}),
    })
    if (departmentId !== undefined && departmentId !== place.departmentId) passOn(place.heads ?? [])
    leaveOpen(application, `${accounts.get(userId)?.name}已调动`, {
      department: 'newDepartment',
      superior: 'newDirectSuperior',
    })
    staff.changed(userId)
  }

  const openOffers = (userId: UserId, organizationId: OrganizationId) =>
    changes.find({ offeredTo: userId, organizationId, offeredUntil: { from: getFormattedDate() } }, '-id')
  const offersOf = (application: Filed) => {
    const offered = application.applicationType === entry && accounts.first({ mobile: paramOf(application, 'mobile') })
    return offered ? openOffers(offered.id, application.organizationId!) : []
  }

  people.offers = (userId, organizationId) => {
    const [offer] = openOffers(userId, organizationId)
    const application = offer && applications.get(offer.applicationId)
    return (
      application &&
      (() => {
        enter(offer, application)
        changes.changeAll({ offeredTo: userId, organizationId }, { offeredUntil: '' })
      })
    )
  }

  /** Let in by a wrong number, or stayed away: whoever has never come can't file that they leave. */
  const neverCame = (application: Filed) => {
    const known = application.applicationType === entry && accounts.first({ mobile: paramOf(application, 'mobile') })
    const place = known && membership(known.id, application.organizationId!)
    if (!place || place.joined < Date.now() - patience * 86_400_000 || office.knownNetworks.lastOf(known.id)) return
    const own = { userId: known.id, organizationId: place.organizationId }
    return () => {
      // Nor were they ever absent.
      memberships.change(place.id, { lastDay: dayAfter(formatDate(new Date(place.joined)), -1) })
      leave(own)
      // Nobody owes them anything.
      for (const { id, undone } of staff.left.find(own)) if (!undone) staff.left.remove(id)
      // The number may be that of the next newcomer.
      if (!staff.worksHere(known.id)) changeNumber(office, known.id)
    }
  }

  const today = () => formatDate(new Date(scheduledJobs.now()))
  /** The last day is still a working one, with its night. */
  const isWorking = ({ date, applicationId }: Change) => {
    const application = applications.get(applicationId)
    return date >= today() || (!!application && applicationEffects.isUnderWay(application))
  }

  /** Who comes back the day after their last one has to be gone first. */
  const isStillLeaving = ({ date, applicationId }: Change) => {
    const application = applications.get(applicationId)
    const userId = application && accounts.first({ mobile: paramOf(application, 'mobile') })?.id
    return !!userId && changes.find({ status: pending, type: departure, userId }).some(leaves => leaves.date < date)
  }

  staff.coming = organizationId =>
    changes
      .find({ status: pending, type: [entry, transfer], organizationId })
      .flatMap(({ type, userId, isGranted, applicationId }) => {
        const application = applications.get(applicationId)
        const newcomer =
          application && type === entry && isGranted
            ? accounts.first({ mobile: paramOf(application, 'mobile') })?.id
            : undefined
        const departmentId = application && departmentIn(application, type === entry ? 'department' : 'newDepartment')
        const who = type === entry ? newcomer : userId
        return who && departmentId !== undefined ? [{ userId: who, departmentId }] : []
      })

  /** As it was typed, also where it had gone by. */
  const noteLastDay = ({ userId, organizationId }: Change, agreed?: Change) => {
    const place = membership(userId, organizationId)
    const application = agreed && applications.get(agreed.applicationId)
    const lastDay = agreed && ((application && dayIn(application, days[departure])) ?? agreed.date)
    const leavesOn = lastDay && lastDay < agreed.date ? agreed.date : undefined
    if (place) memberships.change(place.id, { lastDay, leavesOn })
  }

  /** Without one nobody is let in any more, and nobody can name another. */
  const isLastManager = ({ userId, organizationId }: Pick<Filed, 'userId' | 'organizationId'>) => {
    const all = organizationId ? staff.holders(organizationId, 'ROLE_ORGANIZATION_MANAGER') : []
    return all.includes(userId) && !all.some(id => id !== userId && !membership(id, organizationId!)?.lastDay)
  }
  /** Operators hand numbers out again: whoever gets one mustn't become the person who had it before. */
  const refuseOthersNumber = (application: Filed, mobile: string) => {
    const known = accounts.first({ mobile })
    const place = known && application.organizationId && membership(known.id, application.organizationId)
    if (place && (place.departmentId || place.firstDay)) refuse(`${known.name}已在职`)
    if (known && !place && plainName(known.name) !== plainName(paramOf(application, 'employeeName'))) {
      const userId = known.id
      if (staff.left.first({ userId, organizationId: application.organizationId ?? 0 }))
        refuse(`该手机号曾属于已离职的${known.name}，请先由系统管理员释放`)
      // Who works elsewhere is asked first.
      if (!staff.worksHere(userId)) {
        if (staff.left.first({ userId })) refuse('该手机号曾属于离职人员，请先由系统管理员释放')
        if (known.isRealName) refuse('姓名与该手机号的实名认证不符，请核对')
      }
    }
    const company = staff.organizations.get(application.organizationId ?? 0)?.name
    if ([mobile, `${mobile}@${company}`].some(it => office.settings.locked?.includes(it)))
      refuse('该手机号已停用，请先由系统管理员恢复')
  }
  const isMisnamed = ({ id, value }: Filed['params'][number]) =>
    !!id && id > 0 && (accounts.get(id) ?? departments.get(id))?.name !== value

  for (const type of [entry, regular, transfer, departure])
    applicationEffects.on(type, {
      check(application) {
        if (type === departure && isLastManager(application))
          refuse('离职人员是唯一的组织机构管理员，请先增加一位管理员')
        // Approvers read the name, the office goes by the id.
        if (application.status === pending && application.params.some(isMisnamed))
          refuse('所选人员或部门已变更，请重新选择')
        if (type !== entry) return
        const mobile = paramOf(application, 'mobile')
        if (!isMobile(mobile)) refuse('请输入正确的手机号')
        if (!isName(paramOf(application, 'employeeName'))) refuse('请输入姓名')
        refuseOthersNumber(application, mobile)
      },
      // For an entry they are asked whether to let the newcomer in.
      awaits({ userId, organizationId, steps }) {
        if (type === entry || !organizationId) return false
        const isGranted = steps.some(
          step =>
            !step.isCopy && step.result === passed && step.userId !== userId && letsIn(organizationId)(step.userId),
        )
        return !isGranted && staff.deciders(organizationId).userIds.some(id => id !== userId)
      },
      apply(record) {
        if (!record.organizationId) return
        const day = dayIn(record, days[type]) ?? getFormattedDate()
        const approvers = record.steps
          .filter((step: Step) => !step.isCopy && step.result === passed)
          .map(({ userId }) => userId)
        const isGranted = approvers.some(letsIn(record.organizationId))
        // Who is gone loses their places and functions: a wrong day can still be taken back until midnight.
        const date = type === departure && day < today() ? today() : day
        const change = changes.add({
          type,
          date,
          applicationId: record.id,
          userId: record.userId,
          organizationId: record.organizationId,
          approvers,
          isGranted,
          status: pending,
        })
        if (type === departure) {
          // Who leaves later than first agreed stays until then.
          for (const { id, ...replaced } of changes.find({
            status: pending,
            type,
            userId: record.userId,
            organizationId: record.organizationId,
          }))
            if (id !== change.id) {
              changes.remove(id)
              changes.change(change.id, { replaced })
            }
          noteLastDay(change, change)
        }
        if (type !== departure && day <= getFormattedDate()) carryOut(change)
        // Their first shifts are planned before they come.
        else if (type === entry && isGranted) accountOf(record)
      },
      recall(record) {
        const waiting = [...changes.find({ status: pending, userId: record.userId }), ...offersOf(record)].find(
          ({ applicationId }) => applicationId === record.id,
        )
        if (!waiting) return neverCame(record)
        return () => {
          changes.remove(waiting.id)
          notices.withdraw(waiting.id)
          if (type !== departure) return
          const { replaced } = waiting
          const holds = replaced && replaced.date >= today()
          if (holds) changes.add(replaced)
          noteLastDay(waiting, holds ? replaced : undefined)
        }
      },
    })

  /** Whose entry is still to come, or waits for them. */
  freeNumbersOfLeavers(office, () => {
    const entries = [
      ...applications.find({ applicationType: entry, status: pending }),
      ...applications.some(changes.find({ status: pending, type: entry }).map(({ applicationId }) => applicationId)),
    ]
    const numbers = new Set(entries.map(application => paramOf(application, 'mobile')))
    return ({ id, mobile }) =>
      numbers.has(mobile) ||
      !!changes.first({ offeredTo: id, offeredUntil: { from: getFormattedDate() } }) ||
      !!requests.first({ userId: id, status: pending })
  })

  scheduledJobs.at('staff changes', {
    *run({ to }) {
      yield* staff.undone()
      const waits = (change: Change) =>
        change.type === departure ? isWorking(change) : change.type === entry && isStillLeaving(change)
      for (const { id } of changes.find({ status: pending, date: { to: formatDate(new Date(to)) } }, 'date'))
        yield () => {
          // Who has just left takes their other changes along.
          const change = changes.get(id)
          if (change?.status === pending && !waits(change)) carryOut(change)
        }
    },
  })
}
