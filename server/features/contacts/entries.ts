import type { OrganizationId, UserId } from '~/model/records/ids'
import { entry } from '~/model/rules/applicationTypes'
import { readMoment, getFormattedDate, dayOf, formatDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { passed, pending } from '~/model/rules/decisionStates'
import { isMobile } from '~/model/rules/mobileNumbers'
import { isName, plainName } from '~/model/rules/nameSearch'
import type { Stored } from '../../core/data/records'
import { type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Office } from '../../core/office'
import { firstDayOf, type Membership } from '../../core/people/membership'
import { changeNumber, formerOwner } from '../../core/people/phoneNumbers'
import { peopleManagers } from '../../core/people/staff'
import { refuse } from '../../core/refusal'
import { type AgreedChanges, type Change, filedDay } from './agreedChanges'
import { freeNumbersOfLeavers } from './freedNumbers'
import type { JoinRequests } from './joinRequests'

/** So many days an offer stands, and somebody is waited for. */
const patience = 90
/** Who misses so many working days in a row isn't just ill. */
const mostMissed = 7

/** Who lets somebody in knows who they are. */
const vouchedAs = (application: Filed) => ({
  name: paramOf(application, 'employeeName'),
  isRealName: 1,
  isVouched: true,
})

/** How people come by an application, and how they are put out again where that was a slip. */
export const openEntries = (office: Office, people: JoinRequests, agreed: AgreedChanges) => {
  const { staff, notices, store } = office
  const { accounts, memberships, membership } = staff
  const { changes, applications, today, tell, departmentIn, superiorIn, leaveOpen, letsIn } = agreed
  const { joins, letIn, welcome, requests } = people
  const ownerOf = (application: Filed) => accounts.first({ mobile: paramOf(application, 'mobile') })
  const isNamedIn = (application: Filed, { name }: { name: string }) =>
    plainName(name) === plainName(paramOf(application, 'employeeName'))

  store.steps([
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
    {
      name: 'first days that entries gave',
      run() {
        for (const { applicationId, organizationId, date } of changes.find({ status: passed, type: entry }, '-id')) {
          const application = applications.get(applicationId)
          const account = application && ownerOf(application)
          const place = account && isNamedIn(application, account) && membership(account.id, organizationId)
          // Who has come back since did so by a request of their own.
          const isFormer = () =>
            staff.left
              .find({ userId: account!.id, organizationId })
              .some(({ time }) => date <= formatDate(new Date(time)))
          if (place && !place.firstDay && !isFormer()) memberships.change(place.id, { firstDay: date })
        }
      },
    },
  ])

  /** Who comes back has their account again, with payslips and all, but only once somebody agrees who may let people in. */
  const accountOf = (application: Filed, isGranted: boolean) => {
    const [mobile, name] = ['mobile', 'employeeName'].map(code => paramOf(application, code))
    const known = ownerOf(application) ?? formerOwner(staff, mobile, name)
    if (known) return isGranted && !known.mobile ? changeNumber(office, known.id, mobile) : known
    const made = staff.addAccount({ mobile, name })
    // What people tell of themselves stays theirs.
    staff.changeFile(made.id, { gender: paramOf(application, 'gender') === '1' ? 1 : 0 })
    return made
  }

  /** What was agreed since holds, also where it was carried out first. */
  const isOutdated = ({ id, organizationId }: Stored<Change>, entered: UserId) => {
    const last = changes.first({ entered, organizationId }, '-id')
    return !!last && last.id > id && applications.get(last.applicationId)?.status === passed
  }

  const isOffered = (change: Stored<Change>) => {
    const { entered, offeredTo, offeredUntil = '' } = change
    return !entered && !!offeredTo && offeredUntil >= getFormattedDate() && !isOutdated(change, offeredTo)
  }
  /** Once for all entries that are to come: a later one may put the first right. */
  const accepted = (offeredTo: UserId, organizationId: OrganizationId) =>
    changes.find({ offeredTo, organizationId }, '-id').find(change => change.isAccepted && isOffered(change))

  /** They have answered: none of them asks for anything more. */
  const settleOffers = (offeredTo: UserId, organizationId: OrganizationId, answer: Pick<Change, 'isAccepted'>) => {
    changes.changeAll({ offeredTo, organizationId }, answer)
    for (const id of changes.ids({ offeredTo, organizationId })) notices.settle(id)
  }

  notices.withState(({ userId, linkId, params }) => {
    const change = params.isOffer ? changes.get(linkId) : undefined
    if (!change) return
    const hasJoined = change.entered || membership(userId, change.organizationId)
    if (!hasJoined && isOffered(change) && !change.isAccepted) return
    return { state: hasJoined ? '已加入' : isOffered(change) ? '已同意' : '已失效' }
  })

  const offer = (offeredTo: UserId, application: Filed, { id, date, organizationId, ...before }: Stored<Change>) => {
    const offeredUntil = dayAfter(date > getFormattedDate() ? date : getFormattedDate(), patience)
    const known = accepted(offeredTo, organizationId)
    changes.change(id, { isGranted: true, offeredTo, offeredUntil, isAccepted: !!known })
    if (known?.date === date) return
    // Else they wait for somebody who has read nothing, or whose number it isn't.
    if (!known && before.offeredTo !== offeredTo)
      tell(
        organizationId,
        `${paramOf(application, 'employeeName')}的手机号属于其他组织机构的在职人员，待本人提交加入申请后入职`,
        [application.userId],
      )
    const { name: companyName } = staff.organizations.get(organizationId)!
    notices.send(
      [offeredTo],
      {
        typeCode: 'NOTICE',
        name: known ? `您将于${date}加入${companyName}` : `${companyName}已同意您入职，提交加入申请后生效`,
        asks: !known,
        canWait: true,
        until: readMoment(`${offeredUntil} 23:59:59`).getTime(),
        linkId: id,
        params: { isOffer: !known, companyName, createTime: Date.now() },
      },
      true,
    )
  }

  const placeIn = (application: Filed, firstDay: string) => ({
    departmentId: departmentIn(application, 'department') ?? null,
    position: paramOf(application, 'position'),
    employeeType: Number(paramOf(application, 'employeeType')),
    firstDay,
    superiorId: superiorIn(application, 'directSuperior'),
  })

  const ask = (userId: UserId, organizationId: OrganizationId) =>
    joins.ask({
      what: 'organization',
      userId,
      organizationId,
      departmentId: null,
      originalName: '',
      nowName: staff.organizations.get(organizationId)!.name,
      status: pending,
      created: Date.now(),
    })

  const enter = (change: Stored<Change>, application: Stored<Filed>) => {
    const { organizationId, approvers, isGranted = approvers.some(letsIn(organizationId)), date, offeredTo } = change
    const asked = accounts.get(offeredTo)
    // Whoever was put out elsewhere since may have lost the number that was typed there.
    const { id, isRealName } = asked?.mobile ? asked : accountOf(application, isGranted)
    if (isOutdated(change, id)) return
    const place = placeIn(application, date)
    const known = membership(id, organizationId)
    if (isGranted) {
      if (!accepted(id, organizationId) && !people.isFree(id, organizationId)) return offer(id, application, change)
      // Whoever has looked in before their first day is still called by their number.
      if (!isRealName) accounts.change(id, vouchedAs(application))
      const asked = letIn(id, organizationId, place)
      const became = membership(id, organizationId)
      changes.change(change.id, { entered: id, ...(known && { was: { ...known, on: today(), asked }, became }) })
      // Should they leave, nobody takes them back unasked.
      settleOffers(id, organizationId, { isAccepted: false })
      if (!known) welcome(id, organizationId)
      // All who may take it back find it among their copies.
      const others = staff.holders(organizationId, ...peopleManagers, 'ROLE_HUMAN_MANAGER')
      applications.change(application.id, { copied: [...new Set([...application.copied, ...others])] })
      leaveOpen(application, `${paramOf(application, 'employeeName')}已入职`, {
        department: 'department',
        superior: 'directSuperior',
      })
    } else if (!known) {
      const isOwn = people.hasAsked(id, organizationId)
      requests.change(ask(id, organizationId).id, isOwn ? { place } : { place, entryId: change.id })
    }
  }

  people.enter = entryId => {
    const change = changes.change(entryId, { isGranted: true })
    const application = applications.get(change.applicationId)
    if (application) enter(change, application)
  }

  people.offers = request => {
    const { userId, organizationId } = request
    const [offered] = changes.find({ offeredTo: userId, organizationId }, '-id').filter(isOffered)
    const application = offered && applications.get(offered.applicationId)
    return (
      application &&
      (() => {
        if (offered.status === pending) {
          // Their page tells what has become of it.
          if (!offered.isAccepted) requests.add({ ...request, status: passed })
          settleOffers(userId, organizationId, { isAccepted: true })
          return offered.date
        }
        requests.add(request)
        enter(offered, application)
      })
    )
  }

  /** By mistake somebody was let in, or they come no more and file nothing. */
  people.putOut = (userId, organizationId) => {
    const place = membership(userId, organizationId)
    // What they head or look after is given to others first.
    if (!place || place.roles.length || place.heads?.length) return
    const { joined } = place
    const { press, paper, missed, mustClock } = staff.lastAtWork(userId, organizationId)
    const since = { userId, organizationId, status: passed, createTime: { from: dayOf(joined) } }
    const filed = applications.first(since, '-id')
    const last = Math.max(press, paper, filed ? readMoment(filed.createTime).getTime() : 0)
    const hasCome = last >= joined
    const isNew = !hasCome && joined > Date.now() - patience * 86_400_000
    // Who changes companies often joins the new one first.
    const hasGone = !mustClock && staff.left.find({ userId }).some(({ time }) => time > Math.max(joined, last))
    if (!isNew && !hasGone && missed < mostMissed) return
    return () => {
      // Of those who needn't clock nobody knows whether they have worked.
      const hasWorked = hasCome || (!mustClock && firstDayOf(place) < today())
      const lastDay = hasCome
        ? formatDate(new Date(last))
        : hasWorked
          ? today()
          : dayAfter(formatDate(new Date(joined)), -1)
      staff.endPlace(memberships.change(place.id, { lastDay }), hasWorked ? {} : { neverCame: true })
      // Others have typed the number: it may be that of the next newcomer.
      const isTyped = accounts.get(userId)!.isVouched
      if (isTyped && !staff.left.first({ userId }) && !memberships.first({ userId })) changeNumber(office, userId)
    }
  }

  /** Earlier versions didn't write down who came by an entry. */
  const cameBy = ({ entered }: Change, application: Filed) => {
    const known = entered ? undefined : ownerOf(application)
    return entered ?? (known && isNamedIn(application, known) ? known.id : undefined)
  }

  const firstDayIn = (application: Filed) => filedDay(application) ?? getFormattedDate()
  /** Operators hand numbers out again: whoever gets one mustn't become the person who had it before. */
  const refuseOthersNumber = (application: Filed, mobile: string) => {
    const known = ownerOf(application)
    const place = known && application.organizationId && membership(known.id, application.organizationId)
    const isThemselves = known && isNamedIn(application, known)
    const isToCome = firstDayIn(application) > getFormattedDate()
    if (isThemselves && !isToCome && staff.held(known.id, application.organizationId ?? 0).some(it => it.heldUntil))
      refuse(`${known.name}今日离职，请撤回其离职申请，或明天再提交`)
    if (place && (place.departmentId || place.firstDay) && !(isThemselves && isCorrected(application, place)))
      refuse(isThemselves ? `${known.name}已在职` : `该手机号属于在职的${known.name}；如需更正姓名，请本人提交实名认证`)
    if (known && !place && !isThemselves) {
      const userId = known.id
      if (staff.left.first({ userId, organizationId: application.organizationId ?? 0 }))
        refuse(`该手机号曾属于已离职的${known.name}，请先由系统管理员释放`)
      // Who works elsewhere is asked first.
      if (!staff.worksHere(userId)) {
        if (staff.left.first({ userId })) refuse('该手机号曾属于离职人员，请先由系统管理员释放')
        if (known.isRealName) refuse('姓名与该手机号的实名认证不符，请核对')
      }
    }
    if (office.settings.locked?.includes(mobile)) refuse('该手机号已停用，请先由系统管理员恢复')
  }
  /** Whether it says anything else of somebody than what holds. */
  const isCorrected = (application: Filed, place: Membership) => {
    const { departmentId, ...said } = placeIn(application, firstDayIn(application))
    return (
      (departmentId !== null && departmentId !== place.departmentId) ||
      Object.entries(said).some(([key, value]) => value !== place[key as keyof typeof said])
    )
  }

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

  return {
    enter,
    isOutdated,
    isOffered,
    /** Who has said yes counts with the entry that is taken back: the managers decide, and they hear of it. */
    askInstead({ offeredTo, isAccepted, organizationId }: Change) {
      if (!offeredTo || !isAccepted || accepted(offeredTo, organizationId)) return
      if (!membership(offeredTo, organizationId)) ask(offeredTo, organizationId)
    },
    check(application: Filed) {
      const mobile = paramOf(application, 'mobile')
      if (!isMobile(mobile)) refuse('请输入正确的手机号')
      if (!isName(paramOf(application, 'employeeName'))) refuse('请输入姓名')
      refuseOthersNumber(application, mobile)
    },
    /** It puts right what an earlier one has said. */
    isOfColleague(application: Filed) {
      const known = ownerOf(application)
      return !!known && !!application.organizationId && !!membership(known.id, application.organizationId)
    },
    /** Before their day: shifts are planned by then, and who works elsewhere is asked. */
    prepare(change: Stored<Change>, application: Filed) {
      const { id } = accountOf(application, true)
      if (!people.isFree(id, change.organizationId)) offer(id, application, change)
    },
    /** Whoever filed it may put them out until they have come, or look in on another day where nobody clocks; who lets people in also later. */
    mayRecall(application: Stored<Filed>, by: UserId) {
      const { organizationId } = application
      if (!organizationId) return false
      const change = changes.first({ applicationId: application.id })
      // Before its day it puts nobody out, nor does what puts an earlier one right.
      const putsOut = change && change.status !== pending && change.was?.on !== today()
      const who = putsOut ? cameBy(change, application) : undefined
      const place = who && membership(who, organizationId)
      const hasCome = () => {
        if (!place) return false
        const { press, mustClock } = staff.lastAtWork(who, organizationId)
        return press >= place.joined || (!mustClock && dayOf(place.joined) < dayOf(office.knownNetworks.lastOf(who)))
      }
      return letsIn(organizationId)(by) || (application.userId === by && !hasCome())
    },
    /** Only by the entry that holds: people come back, and a later one puts an earlier one right. */
    putOut(change: Change, application: Filed) {
      const who = cameBy(change, application)
      const { organizationId, date, offeredTo } = change
      const putOut =
        who && membership(who, organizationId)?.firstDay === date ? people.putOut(who, organizationId) : undefined
      return (
        putOut &&
        (() => {
          putOut()
          // Another one may still be to come, and they have said yes.
          if (offeredTo) changes.changeAll({ offeredTo, organizationId }, { isAccepted: true })
        })
      )
    },
    /** Who comes back the day after their last one has to be gone first. */
    isStillLeaving(change: Change, leaves: (userId: UserId, before: string) => boolean) {
      const application = applications.get(change.applicationId)
      const known = application && ownerOf(application)
      return !!known && leaves(known.id, change.date)
    },
  }
}
