import { formatDate, getFormattedDate, readMoment } from '~/model/rules/days'
import { noDepartment } from '~/model/rules/tree'
import type { Rooms } from '../../app'
import { daysAt } from '../../core/clock'
import { passed, pending, type Step } from '../../core/decisions'
import { type Filed, paramOf } from '../../core/effects'
import { kind, type Stored } from '../../core/records'
import { refuse } from '../../core/refusal'
import type { Requests } from './requests'

/** An approved entry, regularisation, transfer or departure, until its day. */
interface Change {
  type: number
  date: string
  applicationId: number
  userId: number
  organizationId: number
  approvers: number[]
  status: number
}
const [entry, regular, transfer, departure] = [41, 42, 43, 44]
const days: Record<number, string> = { [entry]: 'joinDate', [regular]: 'toRegularWorker', [transfer]: 'transferDate', [departure]: 'leaveOfficeDate' }

/** What approved applications change in who works where, on the day that they name. */
export const bindChanges = ({ office }: Pick<Rooms, 'office'>, { joins, letIn, requests }: Requests) => {
  const { staff, store, effects, notices, clock } = office
  const { accounts, departments, memberships, membership } = staff
  const changes = kind<Change>(store, 'staff change', ['status date'])
  const applications = kind<Filed>(store, 'application')

  const tell = (organizationId: number, name: string) =>
    notices.send(staff.deciders(organizationId).userIds, { typeCode: 'NOTICE', name, approvalType: 64, organizationId, params: { createTime: Date.now() } })

  /** Forms name departments and people; only a name that is there once says which. */
  const only = <T>(found: T[]) => (found.length === 1 ? found[0] : undefined)
  const departmentOf = (organizationId: number, name: string) => (name === noDepartment ? null : only(departments.find({ organizationId, name }))?.id)
  const superiorOf = (organizationId: number, name: string) => (name ? only(staff.people(organizationId).filter(person => person.account.name === name))?.userId : undefined)

  /** Any colleague may be named as approver: only managers and HR let people in by it. */
  const letsIn = (organizationId: number) => (id: number) => staff.runs(id, organizationId)(organizationId) || staff.rolesOf(id, organizationId).includes('ROLE_HUMAN_MANAGER')

  const enter = ({ organizationId, approvers, date }: Change, application: Stored<Filed>) => {
    const param = (code: string) => paramOf(application, code)
    const mobile = param('mobile')
    const known = accounts.first({ mobile })
    const { id, isRealName } = known ?? staff.addAccount({ mobile, name: param('employeeName') })
    if (!known) staff.changeFile(id, { gender: param('gender') === '1' ? 1 : 0 })
    const departmentId = departmentOf(organizationId, param('department'))
    const place = {
      departmentId: departmentId ?? null,
      position: param('position'),
      employeeType: Number(param('employeeType')),
      firstDay: date,
      superiorId: superiorOf(organizationId, param('directSuperior')),
    }
    if (approvers.some(letsIn(organizationId))) {
      // Whoever has looked in before their first day is still called by their number.
      if (!isRealName) accounts.change(id, { name: param('employeeName') })
      letIn(id, organizationId, place)
      if (departmentId === undefined && param('department')) tell(organizationId, `${param('employeeName')}已入职，请为其安排部门：${param('department')}`)
    } else if (!membership(id, organizationId)) {
      const asked = joins.ask({ what: 'organization', userId: id, organizationId, departmentId: null, originalName: '', nowName: staff.organizations.get(organizationId)!.name, status: pending, created: Date.now() })
      requests.change(asked.id, { place })
    }
  }

  const leave = ({ userId, organizationId }: Change) => {
    const place = membership(userId, organizationId)
    if (!place) return
    memberships.remove(place.id)
    for (const other of memberships.find({ organizationId })) if (other.superiorId === userId) memberships.change(other.id, { superiorId: undefined })
    if (!memberships.count({ userId })) {
      accounts.change(userId, { state: 'left' })
      office.sessions.endAll(userId)
    }
    office.after(() => staff.changed(userId))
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
    if (type === regular) return void memberships.change(place.id, { status: 1 })
    const wanted = paramOf(application, 'newDepartment')
    const departmentId = departmentOf(organizationId, wanted)
    const superiorId = superiorOf(organizationId, paramOf(application, 'newDirectSuperior'))
    memberships.change(place.id, {
      // The superior of before isn't theirs any more: unless one is named, the new department's head is.
      ...(departmentId !== undefined && departmentId !== place.departmentId ? { departmentId, heads: [], superiorId } : {}),
      ...(superiorId ? { superiorId } : {}),
      ...(paramOf(application, 'position') ? { position: paramOf(application, 'position') } : {}),
    })
    if (wanted && departmentId === undefined) tell(organizationId, `${accounts.get(userId)?.name}的调动待安排部门：${wanted}`)
    office.after(() => staff.changed(userId))
  }

  for (const type of [entry, regular, transfer, departure])
    effects.on(type, {
      check(application) {
        if (type !== entry) return
        const mobile = paramOf(application, 'mobile')
        if (!/^1\d{10}$/.test(mobile)) refuse('请输入正确的手机号')
        const known = accounts.first({ mobile })
        const place = known && application.organizationId && membership(known.id, application.organizationId)
        if (place && (place.departmentId || place.status)) refuse(`${known.name}已在职`)
      },
      apply(record) {
        if (!record.organizationId) return
        const day = formatDate(readMoment(Number(paramOf(record, days[type])) || Date.now()))
        const approvers = record.steps.filter((step: Step) => !step.isCopy && step.result === passed).map(({ userId }) => userId)
        const change = changes.add({ type, date: day, applicationId: record.id, userId: record.userId, organizationId: record.organizationId, approvers, status: pending })
        if (type === departure) {
          // Who leaves later than first agreed stays until then.
          for (const { id } of changes.find({ status: pending, type, userId: record.userId, organizationId: record.organizationId })) if (id !== change.id) changes.remove(id)
          const place = membership(record.userId, record.organizationId)
          if (place) memberships.change(place.id, { lastDay: day })
        }
        if (type === departure ? day < getFormattedDate() : day <= getFormattedDate()) carryOut(change)
      },
    })

  clock.at('staff changes', {
    run(span) {
      const today = daysAt('00:00', span).at(-1)
      if (!today) return
      // The last day is still a working one.
      for (const change of changes.find({ status: pending, date: { to: today } }, 'date')) if (change.type !== departure || change.date < today) carryOut(change)
    },
  })
}
