import { ownCustomApi } from '~/model/api'
import { customerBodies } from '~/model/bodies/customers'
import type { CustomInheritance, OwnCustom } from '~/model/records/customers'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { getFormattedDate } from '~/model/rules/dates'
import { mostOfPage } from '~/model/rules/listLimits'
import { plainName, wordsIn } from '~/model/rules/nameSearch'
import type { FeatureContext } from '../../core/featureContext'
import type { Asked } from '../../core/requests/http'
import { done } from '../../core/requests/replies'
import { partOf, type Stored } from '../../core/data/records'
import { codes, refuse } from '../../core/refusal'
import { peopleManagers } from '../../core/people/staff'
import { peopleAt } from '../../core/people/whoWorksWhere'
import { type Customer, type HandOver, type Customers, typedOf } from './storedCustomers'

/** Customers are added, changed and found by their owners; those of leavers are handed over. */
export const serveCustomers = ({ office: { staff }, serve }: FeatureContext, book: Customers) => {
  const { customers, handOvers, nameOf } = book

  const shown = (records: readonly Stored<Customer>[]): OwnCustom[] => {
    const given = handOvers.find({ customerId: records.map(({ id }) => id) }, 'id')
    const ownedBefore = new Map(given.map(({ customerId, originalUserName }) => [customerId, originalUserName]))
    return records.map(customer => ({
      id: customer.id,
      ...typedOf(customer),
      ownerName: nameOf(customer.userId),
      originalUserName: ownedBefore.get(customer.id),
    }))
  }
  const inherited = ({
    id,
    inheritUserId,
    inheritName,
    originalUserName,
    name,
    phone,
    gender,
  }: Stored<HandOver>): CustomInheritance =>
    ({
      id,
      inheritUserId,
      inheritName,
      originalUserName,
      name,
      phone,
      gender,
    }) satisfies Record<keyof CustomInheritance, unknown>

  const manages = (userId: UserId, organizationId: OrganizationId) =>
    staff.rolesOf(userId, organizationId).some(role => peopleManagers.includes(role))
  /** The owner's while they work there, and the managers'. */
  const open = ({ params, user }: Pick<Asked, 'params' | 'user'>) => {
    const customer = customers.get(params.id) ?? refuse('该客户已被删除')
    const owns = customer.userId === user.id && !!staff.membership(user.id, customer.organizationId)
    return owns || manages(user.id, customer.organizationId) ? customer : refuse('权限不足', codes.noRight)
  }
  /** Two may share a number: the user hears of it, and decides. */
  const namingTwin = (msg: string, { id, userId, organizationId, phone }: Stored<Customer>) => {
    const twin = customers.find({ userId, organizationId, phone }, 'id', 2).find(other => other.id !== id)
    return done(twin ? `${msg}联系方式与客户“${twin.name}”相同` : msg)
  }

  serve(ownCustomApi, customerBodies, {
    querycustom({ query, user, here, needs }) {
      const organizationId = here()
      if (query.origin !== 1) needs(...peopleManagers)
      const leavers = query.isOffice ? book.leavers(organizationId) : []
      const whose = query.origin === 1 ? { userId: user.id } : query.isOffice ? { userId: leavers } : {}
      const like = wordsIn(query.name).map(plainName).join(' ')
      // Those of one leaver stand together.
      const { records, total } = customers.page(
        query,
        { organizationId, ...whose, ...(like ? { words: { like } } : {}) },
        query.isOffice ? '-userId' : '-id',
      )
      if (!query.today) return { records: shown(records), total }
      const { size, from } = partOf(query, mostOfPage)
      const given = book.given(organizationId, leavers, {
        from: Math.max(0, from - total),
        size: size - records.length,
      })
      const heirs = new Map(
        peopleAt(staff, organizationId)
          .named(new Set(given.records.map(({ userId }) => userId)))
          .map(({ userId: id, name, departmentName }) => [id, { id, name, departmentName }]),
      )
      const taken = shown(given.records).map((it, at) => {
        const { userId, givenOn } = given.records[at]
        const heir = heirs.get(userId)
        return { ...it, heir: heir && { ...heir, givenOn } }
      })
      return { records: [...shown(records), ...taken], total: total + given.total }
    },
    queryquantity({ user, here }) {
      const own = { userId: user.id, organizationId: here() }
      return {
        totalNumber: customers.count(own),
        todayNewNumber: customers.count({ ...own, createTime: { from: getFormattedDate() } }),
      }
    },
    addowncustom({ body, user, here, belongs }) {
      return namingTwin(
        '添加成功！',
        book.add(user.id, body.organizationId ? belongs(body.organizationId) : here(), body),
      )
    },
    putowncustom(asked) {
      const customer = open(asked)
      return namingTwin('修改成功！', book.change(customer, { ...customer, ...asked.changes(customer) }, asked.user.id))
    },
    delowncustom(asked) {
      book.remove(open(asked), asked.user.id)
      return done('删除成功！')
    },

    addinheritcustom({ body, user, here, belongs }) {
      const organizationId = body.organizationId ? belongs(body.organizationId) : here()
      if (!manages(user.id, organizationId)) refuse('权限不足', codes.noRight)
      if (!body.customIds.length) refuse('请选择要分配的客户！')
      const { customIds: ids, inheritUserId, again } = body
      book.handOver(user.id, organizationId, { ids, inheritUserId, again })
      return done('分配成功！')
    },
    queryinheritcustom({ query, user, here, needs }) {
      if (query.origin !== 1) needs(...peopleManagers)
      const { records, total } = handOvers.page(
        query,
        { organizationId: here(), ...(query.origin === 1 ? { inheritUserId: user.id } : {}) },
        '-id',
      )
      return { records: records.map(inherited), total }
    },
    queryowninheritquantity: ({ user, here }) => handOvers.count({ inheritUserId: user.id, organizationId: here() }),
  })
}
