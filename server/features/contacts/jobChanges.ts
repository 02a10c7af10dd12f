import type { DepartmentId, RecordId } from '~/model/records/ids'
import { departure, entry, regular, transfer } from '~/model/rules/applicationTypes'
import { passed, pending, rejected } from '~/model/rules/decisionStates'
import { readMoment, getFormattedDate, formatDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { mergeChanges } from '~/model/rules/mergeChanges'
import { fullTime, intern, onTrial, permanent } from '~/model/rules/personnelFileFields'
import type { Stored } from '../../core/data/records'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Step } from '../../core/decisions/whoDecides'
import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { firstDayOf, type Membership } from '../../core/people/membership'
import { refuse } from '../../core/refusal'
import { type Change, filedDay, openAgreedChanges } from './agreedChanges'
import { openEntries } from './entries'
import { type JoinRequests, maybeOnTrial } from './joinRequests'

/** What papers say of somebody's place. */
type Post = Omit<Membership, 'userId' | 'organizationId'>
const postOf = ({ departmentId, position, employeeType, status, firstDay, superiorId, heads = [] }: Post) => ({
  departmentId,
  position,
  employeeType,
  status,
  firstDay,
  superiorId,
  heads,
})

/** What approved applications change in who works where, on the day that they name. */
export const bindJobChanges = ({ app, office }: Pick<FeatureContext, 'app' | 'office'>, people: JoinRequests) => {
  const { staff, store, applicationEffects, notices, scheduledJobs } = office
  const { accounts, departments, memberships, membership } = staff
  const agreed = openAgreedChanges(office)
  const { changes, applications, today, tell, departmentIn, superiorIn, leaveOpen, letsIn } = agreed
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
      name: 'places closed for a while',
      run() {
        // Their departure found nobody there.
        for (const { userId, organizationId, time } of staff.left.find({ closedBy: { from: '' } }, 'closedBy'))
          for (const { id, type, date } of changes.find({ userId, organizationId, status: passed }))
            if (type === departure && date >= formatDate(new Date(time))) changes.change(id, { status: pending })
      },
    },
  ])
  const entries = openEntries(office, people, agreed)

  staff.whenPostEnds('requests and changes to come', place => {
    const { userId, organizationId } = place
    people.leave(place)
    // Should they come back, an old transfer doesn't follow them.
    for (const { id, type } of changes.find({ userId, organizationId, status: pending }))
      if (type !== entry) changes.remove(id)
    for (const { id } of memberships.find({ organizationId, superiorId: userId }))
      memberships.change(id, { superiorId: undefined })
  })
  staff.whenLeaving('places beside it', ({ userId, organizationId }) => {
    const left = staff.organizations.get(organizationId)!.name
    for (const { organizationId: other, departmentId, firstDay, roles } of memberships.find({ userId }))
      // They had joined it for its rooms, or are about to work there: only its managers know.
      if (!departmentId && !firstDay && !roles.length)
        tell(other, `${staff.nameOf(userId)}已离开${left}，在本组织机构中尚无部门，请确认是否保留`)
  })

  const carryOut = (change: Stored<Change>) => {
    const { type, userId, organizationId } = change
    const isOfPost = type === regular || type === transfer
    // Who is gone by a slip may come back: until then it waits, or ends with their place.
    if (isOfPost && !membership(userId, organizationId) && staff.held(userId, organizationId).length) return
    changes.change(change.id, { status: passed })
    const application = applications.get(change.applicationId)
    if (!application) return
    if (type === entry) return entries.enter(change, application)
    const [closed] = type === departure ? staff.held(userId, organizationId) : []
    const place = membership(userId, organizationId) ?? (closed && staff.reopen(closed))
    if (!place) return
    if (type === departure)
      return staff.endPlace(memberships.change(place.id, { lastDay: lastDayOf(change) }), { heldUntil: change.date })
    const becomes = (fields: Partial<Membership>, asked?: RecordId[]) =>
      changes.change(change.id, {
        was: { ...place, on: today(), asked },
        became: memberships.change(place.id, fields),
      })
    if (type === regular) {
      // Nobody is taken on for good as an intern.
      const employeeType = place.employeeType === intern ? fullTime : place.employeeType
      return void becomes({ status: permanent, employeeType })
    }
    const departmentId = departmentIn(application, 'newDepartment')
    const asked = departmentId ? people.settle(place) : []
    const superiorId = superiorIn(application, 'newDirectSuperior')
    becomes(
      {
        // The superior of before isn't theirs any more: unless one is named, the new department's head is.
        ...(departmentId !== undefined && departmentId !== place.departmentId
          ? { departmentId, heads: [], superiorId }
          : {}),
        ...(superiorId ? { superiorId } : {}),
        ...(paramOf(application, 'position') ? { position: paramOf(application, 'position') } : {}),
      },
      asked,
    )
    if (departmentId !== undefined && departmentId !== place.departmentId) people.passOn(place.heads ?? [])
    leaveOpen(application, `${accounts.get(userId)?.name}已调动`, {
      department: 'newDepartment',
      superior: 'newDirectSuperior',
    })
    staff.changed(userId)
  }

  /** It was a slip: they stand where they stood before, and head what nobody else heads since. What others have changed meanwhile stays. */
  const putBack = (
    { id, became }: Stored<Change>,
    { userId, organizationId, asked = [], ...was }: NonNullable<Change['was']>,
  ) => {
    const place = membership(userId, organizationId) ?? refuse('该成员已不在组织机构中')
    const [before, then, now] = [was, became ?? place, place].map(postOf)
    // Whose department was dissolved since has moved nowhere.
    if (!departments.get(then.departmentId)) now.departmentId ??= then.departmentId
    const isElsewhere = ![before, then].some(({ departmentId }) => departmentId === now.departmentId)
    const isFree = (id: DepartmentId) =>
      departments.get(id) && (now.heads.includes(id) || !memberships.first({ heads: { has: id } }))
    const free = isElsewhere ? [] : before.heads.filter(isFree)
    const { changes: back, clashes } = mergeChanges(
      now,
      { ...before, departmentId: departments.get(before.departmentId)?.id ?? null, heads: free },
      then,
    )
    const kept = Object.entries(now).filter(([key]) => clashes.includes(key))
    memberships.change(place.id, { ...now, ...back, ...Object.fromEntries(kept) })
    changes.remove(id)
    people.passOn(free)
    if (!isElsewhere) people.resume(asked)
    staff.changed(userId)
  }
  /** Nothing else has been agreed about their place since. */
  const isLatest = ({ id, type, date, entered, userId, organizationId }: Stored<Change>) =>
    type === entry
      ? !!entered && membership(entered, organizationId)?.firstDay === date
      : changes.first({ userId, organizationId, type: [regular, transfer], status: passed }, '-id')?.id === id

  const lastDayOf = ({ applicationId, date }: Change) => {
    const application = applications.get(applicationId)
    return (application && filedDay(application)) ?? date
  }
  const isUnderWay = ({ applicationId }: Change) => {
    const application = applications.get(applicationId)
    return !!application && applicationEffects.isUnderWay(application)
  }
  /** The last day is still a working one, with its night. */
  const isWorking = (change: Change) => lastDayOf(change) >= today() || isUnderWay(change)
  const leavesBefore = (userId: Change['userId'], date: string) =>
    changes.find({ userId, status: pending, type: departure }).some(leaves => leaves.date < date)

  staff.coming = organizationId =>
    changes.find({ status: pending, type: [entry, transfer], organizationId }).flatMap(change => {
      const { type, userId, isGranted, applicationId, date } = change
      if (type === transfer && !membership(userId, organizationId)) return []
      const application = applications.get(applicationId)
      const newcomer =
        application && type === entry && isGranted
          ? accounts.first({ mobile: paramOf(application, 'mobile') })?.id
          : undefined
      if (newcomer && entries.isOutdated(change, newcomer)) return []
      const departmentId = application && departmentIn(application, type === entry ? 'department' : 'newDepartment')
      const who = type === entry ? newcomer : userId
      return who && departmentId !== undefined ? [{ userId: who, departmentId, date }] : []
    })

  const noteLastDay = ({ userId, organizationId }: Change, lastDay?: string) => {
    const place = membership(userId, organizationId)
    if (place) memberships.change(place.id, { lastDay })
  }
  const depart = (change: Stored<Change>) => {
    if (!isWorking(change)) return carryOut(change)
    // A night that they are still working belongs to yesterday.
    const [lastDay, yesterday] = [lastDayOf(change), dayAfter(today(), -1)]
    noteLastDay(change, lastDay > yesterday ? lastDay : yesterday)
  }
  /** The place that this departure has ended today, and could give back. */
  const heldBy = ({ type, date, userId, organizationId }: Change) =>
    type === departure ? staff.held(userId, organizationId).find(it => it.heldUntil === date) : undefined
  /** What was agreed while they were gone holds, too. */
  const giveBack = (held: NonNullable<ReturnType<typeof heldBy>>) => {
    const { userId, organizationId } = staff.reopen(held)
    const waits = { userId, organizationId, type: [regular, transfer], status: pending, date: { to: today() } }
    for (const change of changes.find(waits, 'date')) carryOut(change)
  }

  /** Without one nobody is let in any more, and nobody can name another. */
  const isLastManager = ({ userId, organizationId }: Pick<Filed, 'userId' | 'organizationId'>) => {
    const all = organizationId ? staff.holders(organizationId, 'ROLE_ORGANIZATION_MANAGER') : []
    return all.includes(userId) && !all.some(id => id !== userId && !membership(id, organizationId!)?.lastDay)
  }
  /** It was filed to end that one, and they have begun anew. */
  const isOfPlaceBefore = (application: Filed) => {
    const { userId, organizationId, createTime } = application
    const firstDay = (organizationId && membership(userId, organizationId)?.firstDay) || ''
    return createTime < firstDay && (filedDay(application) ?? getFormattedDate()) < firstDay
  }
  const isMisnamed = ({ id, value }: Filed['params'][number]) =>
    !!id && id > 0 && (accounts.get(id) ?? departments.get(id))?.name !== value

  for (const type of [entry, regular, transfer, departure])
    applicationEffects.on(type, {
      check(application) {
        if (type === departure && isLastManager(application))
          refuse('离职人员是唯一的组织机构管理员，请先增加一位管理员')
        if (type === departure && isOfPlaceBefore(application)) refuse('申请人已重新入职，请驳回；仍要离职须重新提交')
        // Approvers read the name, the office goes by the id.
        if (application.status === pending && application.params.some(isMisnamed))
          refuse('所选人员或部门已变更，请重新选择')
        if (type === entry) entries.check(application)
      },
      awaits(application) {
        const { userId, organizationId, steps } = application
        // For the entry of a newcomer they are asked whether to let them in.
        if (!organizationId || (type === entry && !entries.isOfColleague(application))) return false
        const isGranted = steps.some(
          step =>
            !step.isCopy && step.result === passed && step.userId !== userId && letsIn(organizationId)(step.userId),
        )
        return !isGranted && staff.deciders(organizationId).userIds.some(id => id !== userId)
      },
      apply(record) {
        const { userId, organizationId } = record
        if (!organizationId) return
        const day = filedDay(record) ?? getFormattedDate()
        const approvers = record.steps
          .filter((step: Step) => !step.isCopy && step.result === passed)
          .map(step => step.userId)
        const isGranted = approvers.some(letsIn(organizationId))
        const change = changes.add({
          type,
          // They are gone at once, and until midnight a wrong day can still be taken back.
          date: type === departure && day < today() ? today() : day,
          applicationId: record.id,
          userId,
          organizationId,
          approvers,
          isGranted,
          status: pending,
        })
        if (type === departure) {
          // Who leaves later than first agreed stays until then.
          for (const { id, ...replaced } of changes.find({ userId, organizationId, type })) {
            const held = heldBy(replaced)
            if (id === change.id || (replaced.status !== pending && !held)) continue
            changes.remove(id)
            changes.change(change.id, { replaced })
            if (held) giveBack(held)
          }
          depart(change)
        } else if (day <= getFormattedDate()) carryOut(change)
        else if (type === entry && isGranted) entries.prepare(change, record)
      },
      mayRecall(application, by) {
        const { userId, organizationId } = application
        if (type === entry) return entries.mayRecall(application, by)
        // Who has gone by a slip can't say so any more.
        const change = changes.first({ applicationId: application.id })
        return organizationId && change && heldBy(change) ? letsIn(organizationId)(by) : userId === by
      },
      recall(record) {
        const change = changes.first({ applicationId: record.id })
        if (!change) return
        const held = heldBy(change)
        if (change.status !== pending && !held && !entries.isOffered(change)) {
          const { was } = change
          if (was?.on === today()) return isLatest(change) ? () => putBack(change, was) : undefined
          return type === entry ? entries.putOut(change, record) : undefined
        }
        return () => {
          changes.remove(change.id)
          notices.withdraw(change.id)
          entries.askInstead(change)
          if (type !== departure) return
          if (held) giveBack(held)
          const { replaced } = change
          const holds = replaced && replaced.date >= today()
          noteLastDay(change)
          if (holds) depart(changes.add({ ...replaced, status: pending }))
        }
      },
    })

  /** By itself, unless somebody has asked about it. */
  const endTrial = (id: number) => () => {
    const place = memberships.get(id)
    if (place?.status !== onTrial || maybeOnTrial(firstDayOf(place))) return
    const { userId, organizationId } = place
    if (!applications.first({ userId, organizationId, applicationType: regular, status: [pending, rejected] }))
      memberships.change(id, { status: permanent })
  }

  // Earlier versions ended a place only at midnight when its last day had gone by before. All rooms are open by now, and nobody has been answered.
  app.addHook('onReady', async () => {
    for (const change of changes.find({ type: departure, status: pending }))
      if (lastDayOf(change) < change.date) store.attempt('a departure whose day had gone by', () => depart(change))
  })
  scheduledJobs.at('staff changes', {
    *run({ from, to }) {
      if (daysAt('00:00', { from, to }).length) yield* memberships.ids({ status: onTrial }).map(endTrial)
      const waits = (change: Change) =>
        change.type === departure
          ? isWorking(change)
          : change.type === entry && entries.isStillLeaving(change, leavesBefore)
      for (const { id } of changes.find({ status: pending, date: { to: formatDate(new Date(to)) } }, 'date'))
        yield () => {
          // Who has just left takes their other changes along.
          const change = changes.get(id)
          if (change?.status === pending && !waits(change)) carryOut(change)
        }
      // Only now it is clear who has gone on to another company, or come back.
      yield* staff.undone(today())
    },
  })
}
