import type { OwnCustom } from '~/model/records/customers'
import type { OrganizationId, UserId } from '~/model/records/ids'
import { nowText, getFormattedDate } from '~/model/rules/dates'
import { dayAfter } from '~/model/rules/dayMinutes'
import { isMobile } from '~/model/rules/mobileNumbers'
import { noticeTypes } from '~/model/rules/noticeTypes'
import { plainName } from '~/model/rules/nameSearch'
import { phoneNumber } from '~/model/rules/phoneNumber'
import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/data/records'
import { deletionsWait, type Left } from '../../core/people/leaving'
import { codes, refuse } from '../../core/refusal'

type Typed = Omit<OwnCustom, 'id' | 'ownerName' | 'originalUserName' | 'heir'>
export interface Customer extends Typed {
  organizationId: OrganizationId
  /** Who looks after them. */
  userId: UserId
  createTime: string
  /** The day on which they were handed over last, until their new owner changes them. */
  givenOn?: string
  /** What a search looks through. */
  words: string
}

/** Names and number as they were at the hand-over. */
export interface HandOver {
  organizationId: OrganizationId
  customerId: number
  name: string
  phone: string
  gender?: number
  originalUserId: UserId
  originalUserName: string
  inheritUserId: UserId
  inheritName: string
  /** Who decided it. */
  userId: UserId
  createTime: string
}

/** Phones write a dot or an apostrophe each in their own way, and people a number with signs in it or without. */
const wordsOf = ({ name, phone, belongCompany }: Pick<Customer, 'name' | 'phone' | 'belongCompany'>) =>
  [...new Set([name, phone, phoneNumber(phone), belongCompany].map(it => plainName(it ?? '')))].join(' ')

export const typedOf = ({ name, phone, gender, belongCompany, position, comment }: Typed) =>
  ({ name, phone, gender, belongCompany, position, comment }) satisfies Record<keyof Typed, unknown>

/** For 30 days they may have gone to the wrong one; then they are simply their new owner's. */
const firstGiven = () => dayAfter(getFormattedDate(), -30)

/** Customers, each with an owner; those of a leaver wait for the next one. */
export const openCustomers = ({ store, staff, notices }: Pick<Office, 'store' | 'staff' | 'notices'>) => {
  const customers = kind<Customer>(store, 'customer', [
    'userId organizationId',
    'userId organizationId createTime',
    'userId organizationId words',
    'organizationId',
    'organizationId userId',
    'organizationId words',
    'organizationId givenOn userId',
  ])
  /** Earlier versions didn't write down when. */
  const deleted = kind<Customer & { customerId: number; deletedBy: number; deletedTime?: number }>(
    store,
    'deleted customer',
    ['deletedBy organizationId'],
  )
  const handOvers = kind<HandOver>(store, 'customer hand-over', [
    'organizationId',
    'inheritUserId organizationId',
    'customerId',
  ])
  const { nameOf } = staff
  store.steps([
    {
      name: 'customers by numbers with signs',
      run: () => {
        for (const customer of customers.find()) customers.change(customer.id, { words: wordsOf(customer) })
      },
    },
    {
      name: 'customers that went to the wrong one',
      // Who had them for longer may have changed them since.
      run: `UPDATE ${customers.table} SET data = json_remove(data, '$.givenOn') WHERE data ->> 'givenOn' < '${getFormattedDate()}'`,
    },
  ])

  const written = (typed: Typed) => ({ ...typedOf(typed), words: wordsOf(typed) })
  const tell = (
    userIds: UserId[],
    organizationId: OrganizationId,
    name: string,
    opens: { inherits: boolean; isBack?: true },
  ) =>
    notices.send(userIds, {
      typeCode: 'NOTICE',
      approvalType: noticeTypes.customers,
      name,
      asks: false,
      organizationId,
      params: { ...opens, createTime: Date.now() },
    })

  const waits = (userId: UserId, organizationId: OrganizationId) => {
    const count = customers.count({ userId, organizationId })
    if (count)
      tell(
        staff.inCharge(organizationId, 'ROLE_ORGANIZATION_MANAGER', 'ROLE_PERSONNEL_MANAGER'),
        organizationId,
        `${nameOf(userId)}已离职，有${count}位客户待分配`,
        {
          inherits: false,
        },
      )
  }
  /** What a leaver has deleted within the last month is there again, unless it stood there twice; a landline is that of a whole firm. Answers who looks after it, once for each. */
  const bringBack = ({ userId: deletedBy, organizationId, time }: Left) =>
    deleted
      .find({ deletedBy, organizationId, deletedTime: { from: time - deletionsWait } })
      .filter(
        ({ userId, phone, name }) =>
          !customers.first({ userId, organizationId, phone, ...(isMobile(phone) ? {} : { name }) }),
      )
      .map(({ id, customerId, deletedBy: _, deletedTime: __, ...customer }) => {
        deleted.remove(id)
        return customers.add(customer, customerId).userId
      })
  staff.whenLeaving('customers', place => {
    const { userId, organizationId } = place
    const back = bringBack(place)
    // Of whoever goes, too, their own end tells.
    const leaving = new Set(staff.othersLeaving(userId, organizationId).map(place => place.userId))
    for (const owner of new Set([userId, ...back])) {
      const count = back.filter(it => it === owner).length
      if (staff.membership(owner, organizationId))
        tell([owner], organizationId, `${count}位客户重新由您跟进`, { inherits: true, isBack: true })
      else if (!leaving.has(owner)) waits(owner, organizationId)
    }
  })

  return {
    customers,
    handOvers,
    nameOf,
    waits,
    /** Whose customers wait for somebody else: whoever comes back finds those that nobody has taken over. */
    leavers: (organizationId: OrganizationId) =>
      customers.values('userId', { organizationId }).filter(userId => !staff.membership(userId, organizationId)),
    /** What may have gone to the wrong one, and can still be given to another; the last ones first. */
    given(organizationId: OrganizationId, leavers: UserId[], { from, size }: { from: number; size: number }) {
      const where = { organizationId, givenOn: { from: firstGiven() }, userId: { but: leavers } }
      return { records: customers.find(where, '-givenOn', from + size).slice(from), total: customers.count(where) }
    },

    add: (
      userId: UserId,
      organizationId: OrganizationId,
      typed: Typed,
      { createTime = nowText() }: { createTime?: string } = {},
    ) => customers.add({ ...written(typed), userId, organizationId, createTime }),
    change: ({ id, userId }: Stored<Customer>, typed: Typed, changedBy: UserId) =>
      customers.change(id, { ...written(typed), ...(changedBy === userId ? { givenOn: undefined } : {}) }),

    /** Taken out of all lists, and kept. */
    remove(customer: Stored<Customer>, deletedBy: number) {
      deleted.add({ ...customer, customerId: customer.id, deletedBy, deletedTime: Date.now() })
      customers.remove(customer.id)
    },

    handOver(
      userId: UserId,
      organizationId: OrganizationId,
      { ids, inheritUserId, again = [] }: { ids: number[]; inheritUserId: UserId; again?: number[] },
    ) {
      if (!staff.isActive(inheritUserId) || !staff.membership(inheritUserId, organizationId))
        refuse('所选人员已不在该组织机构，请重新选择')
      const inheritName = nameOf(inheritUserId)
      const [givenOn, first, mended] = [getFormattedDate(), firstGiven(), new Set(again)]
      const [from, lost] = [new Map<string, number>(), new Map<UserId, number>()]
      let back = 0
      for (const id of ids) {
        const customer = customers.get(id)
        if (customer && customer.organizationId !== organizationId) refuse('权限不足', codes.noRight)
        const isFollowed = customer && staff.membership(customer.userId, organizationId)
        if (!customer || (isFollowed && !((customer.givenOn ?? '') >= first && mended.has(id))))
          return refuse('所选客户已由他人跟进，请重新选择')
        if (customer.userId === inheritUserId) continue
        const { name, phone, gender, userId: owner } = customer
        customers.change(id, { userId: inheritUserId, givenOn })
        const heir = { inheritUserId, inheritName, userId, createTime: nowText() }
        // To the wrong one: it counts as if they had never had them.
        const wrong = isFollowed && handOvers.first({ customerId: id }, '-id')
        if (wrong) lost.set(owner, (lost.get(owner) ?? 0) + 1)
        // Who has come back finds them as they left them.
        if (wrong && wrong.originalUserId === inheritUserId) {
          handOvers.remove(wrong.id)
          back++
          continue
        }
        const { originalUserName } = wrong
          ? handOvers.change(wrong.id, heir)
          : handOvers.add({
              organizationId,
              customerId: id,
              name,
              phone,
              gender,
              originalUserId: owner,
              originalUserName: nameOf(owner),
              ...heir,
            })
        from.set(originalUserName, (from.get(originalUserName) ?? 0) + 1)
      }
      for (const [owner, count] of lost)
        tell([owner], organizationId, `${count}位客户已改由${inheritName}跟进`, { inherits: true })
      if (back) tell([inheritUserId], organizationId, `${back}位客户重新由您跟进`, { inherits: true, isBack: true })
      if (from.size)
        tell(
          [inheritUserId],
          organizationId,
          `您继承了${[...from].map(([name, count]) => `${name}的${count}位客户`).join('、')}`,
          { inherits: true },
        )
    },
  }
}

export type Customers = ReturnType<typeof openCustomers>
