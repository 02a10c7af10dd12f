import { personnelApi, userApi } from '~/model/api'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { userBodies } from '~/model/bodies/people'
import { departure, entry, regular } from '~/model/rules/applicationTypes'
import { getFormattedDate } from '~/model/rules/dates'
import { pending } from '~/model/rules/decisionStates'
import type { Values } from '~/model/rules/formFields'
import { fullTime, intern, sectionRefusal, sections } from '~/model/rules/personnelFileFields'
import type { FeatureContext } from '../../core/featureContext'
import { dayIn, type Filed, paramOf } from '../../core/decisions/applicationEffects'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { kind } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'

const manager = 'ROLE_HUMAN_MANAGER'
/** What an employee keeps of a post beside their place in the company. */
interface Employment extends Record<string, unknown> {
  userId: UserId
  organizationId: OrganizationId
}

const yearsSince = (day: unknown) => {
  if (typeof day !== 'string' || !day) return undefined
  const today = getFormattedDate()
  return Number(today.slice(0, 4)) - Number(day.slice(0, 4)) - Number(today.slice(5) < day.slice(5))
}

/** One's own file with its lists, and the roster of those who look after everybody. */
export const servePersonnelFiles = ({ office, serve }: FeatureContext) => {
  const { staff, store } = office
  const employments = kind<Employment>(store, 'employment', ['userId organizationId'])
  const applications = kind<Filed>(store, 'application')

  const placeOf = ({ user, organizationId }: Pick<Asked, 'user' | 'organizationId'>) => {
    const here = organizationId ? staff.membership(user.id, organizationId) : undefined
    return here ?? staff.memberships.first({ userId: user.id })
  }

  serve(userApi, userBodies, {
    queryIncumbency(asked) {
      const place = placeOf(asked)
      if (!place) return null
      const known = employments.first({ userId: asked.user.id, organizationId: place.organizationId })
      const department = staff.departments.get(place.departmentId)
      const head =
        department &&
        staff.memberships.find({ heads: { has: department.id } }).find(({ userId }) => userId !== asked.user.id)
      const person = staff.fileOf(asked.user.id)
      return {
        ...person,
        age: yearsSince(person.birthday),
        socialSenioriry: yearsSince(person.firstTimeWorking),
        ...known,
        type: place.employeeType,
        status: place.status,
        entryDate: place.firstDay ?? '',
        resignationDate: place.lastDay ?? '',
        departmentName: department?.name ?? '',
        directSuperiorName: staff.accounts.get(place.superiorId ?? head?.userId)?.name ?? '',
        position: place.position ?? '',
      }
    },
    changeemployee: ({ body, user }) => (staff.changeFile(user.id, body), done('保存成功')),
    changeIncumbency(asked) {
      const place = placeOf(asked) ?? refuse('请先选择组织机构')
      const changes = asked.body
      const own = { userId: asked.user.id, organizationId: place.organizationId }
      if ('position' in changes) {
        staff.memberships.change(place.id, { position: String(changes.position ?? '') })
        staff.renamed(asked.user.id)
        return done('保存成功')
      }
      const known = employments.first(own)
      if (known) employments.change(known.id, changes)
      else employments.add({ ...own, ...changes })
      return done('保存成功')
    },
  })

  for (const [name, section] of Object.entries(sections)) {
    const records = kind<{ userId: UserId } & Record<string, unknown>>(store, `staff ${name}`, ['userId'])
    const [own, add, put, del] = section.calls
    const mine = ({ params, user }: Pick<Asked, 'params' | 'user'>) => {
      const found = records.get(params.id)
      return found?.userId === user.id ? found : refuse('记录不存在', codes.notFound)
    }
    const whole = (body: Values) => {
      const refused = sectionRefusal(section, body)
      return refused ? refuse(refused.text) : body
    }
    serve(userApi, userBodies, {
      [own]: { secret: true, run: ({ user }: Asked) => records.find({ userId: user.id }) },
      [add]: ({ body, user }: Asked<Values>) => {
        if (records.count({ userId: user.id }) >= 50) refuse('最多添加50条')
        const { id } = records.add({ ...whole(body), userId: user.id })
        return done('保存成功', { id })
      },
      [put]: (asked: Asked<Values>) => {
        const { id, userId: _, ...stands } = mine(asked)
        records.change(id, whole({ ...stands, ...asked.changes(stands) }))
        return done('保存成功')
      },
      [del]: (asked: Asked) => (records.remove(mine(asked).id), done('删除成功')),
    })
  }

  const pendingOf =
    (type: number, day: string) =>
    ({ query, here }: Asked) => {
      const organizationId = here()
      const { startDate, endDate } = query
      const { records, total } = applications.page(
        query,
        {
          organizationId,
          applicationType: type,
          status: pending,
          createTime: startDate || endDate ? { from: startDate, to: endDate } : undefined,
        },
        '-id',
      )
      const name = staff.organizations.get(organizationId)!.name
      return {
        records: records.map(record => {
          const who = staff.accounts.get(record.userId)
          // HR files entries for people who aren't here yet.
          const creatorName =
            type === entry ? `${paramOf(record, 'employeeName')}（${who?.name}提交）` : (who?.name ?? '')
          return {
            id: record.id,
            creatorName,
            creatorAvatar: type === entry ? '' : (who?.avatar ?? ''),
            createTime: record.createTime,
            day: dayIn(record, day),
            organizationName: name,
            status: record.status,
          }
        }),
        total,
      }
    }

  serve(personnelApi, {
    queryroster: {
      role: manager,
      run({ here }) {
        const people = staff.people(here())
        const of = (type: number) => people.filter(({ employeeType }) => employeeType === type).length
        const [officeNumber, practiceNumber] = [of(fullTime), of(intern)]
        return {
          totalNumber: people.length,
          officeNumber,
          practiceNumber,
          otherNumber: people.length - officeNumber - practiceNumber,
        }
      },
    },
    queryentry: { role: manager, run: pendingOf(entry, 'joinDate') },
    querybecome: { role: manager, run: pendingOf(regular, 'toRegularWorker') },
    querydepart: { role: manager, run: pendingOf(departure, 'leaveOfficeDate') },
  })
}
