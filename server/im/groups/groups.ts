import type { GroupNotificationContent } from '~/model/im/content'
import type { OrganizationId, UserId } from '~/model/records/ids'
import * as notices from '~/model/im/groupNotices'
import { isPortrait, isServant, refusal, type WireGroup } from '~/model/im/wire'
import type { Store } from '../../core/data/database'
import type { Staff } from '../../core/people/staff'
import type { AccountLimits } from '../../core/requests/accountLimits'
import { openRateLimits } from '../../core/requests/rateLimits'
import { groupChatId } from '../messages/chatIds'
import type { Messages } from '../messages/messages'
import type { MessageStore } from '../messages/messageStore'
import type { People } from '../people/people'
import type { ConnectedPhones } from '../phones/connectedPhones'
import { refuse } from '../phones/refusedRequest'
import type { RequestHandlers } from '../phones/answerRequests'
import { allowed, type GroupStore, manager, muted, owner } from './groupStore'

interface Parts {
  accountLimits: Pick<AccountLimits, 'tell'>
  staff: Staff
  messageStore: MessageStore
  people: People
  groupStore: GroupStore
  devices: ConnectedPhones
  messages: Messages
  store: Store
}

/** The devices of all members are told of each. */
const mostADay = 100
const longestName = 60

/** What people do with their groups, and how the others hear of it. */
export const openGroups = ({
  accountLimits,
  staff,
  messageStore,
  people,
  groupStore,
  devices,
  messages,
  store,
}: Parts) => {
  const { atomic, after } = store
  const made = openRateLimits()
  const leads = (id: string, person: string) =>
    [manager, owner].includes(groupStore.memberOf(id, person).type) || refuse(refusal.noRight)

  /** Says in the group what happened to it; `also` hears of it though they are no members any more. */
  const announce = (
    id: string,
    operator: string,
    notice: GroupNotificationContent,
    { also = [] }: { also?: string[] } = {},
  ) => {
    notice.groupId = id
    const { mentionedType: _, mentionedTargets: __, ...content } = notice.encode()
    const message = messages.write(operator, { type: 1, target: id, line: 0 }, content)
    after(() => messages.deliver(message, also))
    return message
  }
  const tellOf = (id: string) =>
    after(() => {
      const group = groupStore.find(id)
      if (group) devices.tellEach(groupStore.members(id).keys(), { say: 'groups', groups: [group] })
    })
  const tellMembers = (id: string, changed: string[], gone: string[] = []) =>
    after(() => {
      const all = groupStore.members(id)
      devices.tellEach(all.keys(), {
        say: 'membership',
        groupId: id,
        members: changed.flatMap(member => all.get(member) ?? []),
        gone,
      })
    })

  /** Who has left while somebody picked them, or beside whom a group begins, keeps out none of the others. */
  const stillHere = (members: string[]) => {
    const here = members.filter(person => people.takesMessages(person) || !people.find(person))
    return here.length || !members.length ? here : refuse(refusal.notFound)
  }

  const enterGroup = (id: string, members: string[], { since, extra = '' }: { since: number; extra?: string }) => {
    for (const person of members)
      // Who never reads would count among the readers.
      if (isServant(person) || !people.takesMessages(person)) refuse(refusal.notFound)
    groupStore.enter(id, members, extra)
    messageStore.enter(members, groupChatId(id), since)
    tellMembers(id, members)
    // Who is new knows nobody there.
    after(() =>
      devices.tellEach(members, { say: 'members', groupId: id, members: [...groupStore.members(id).values()] }),
    )
  }

  const leaveGroup = (
    id: string,
    operator: string,
    notice: GroupNotificationContent | undefined,
    { members }: { members: string[] },
  ) => {
    const last = notice ? announce(id, operator, notice, { also: members }).uid : messageStore.last()
    groupStore.drop(id, members)
    messageStore.leave(members, groupChatId(id), last)
    groupStore.save(groupStore.groupOf(id))
    tellOf(id)
    tellMembers(id, [], members)
  }

  /** A group is never without an owner: a manager comes first, then who has been there longest. */
  const quit = (id: string, person: string, { isSilent = false } = {}) => {
    const { type } = groupStore.memberOf(id, person)
    leaveGroup(id, person, isSilent ? undefined : new notices.QuitGroupNotification(person), { members: [person] })
    if (type !== owner) return
    const all = [...groupStore.members(id).values()]
    const inOrder = [...all.filter(it => it.type === manager), ...all.filter(it => it.type !== manager)]
    const heir = inOrder.find(it => people.isColleague(it.memberId)) ?? inOrder[0]
    if (!heir) return groupStore.end(id)
    groupStore.change(id, [heir.memberId], { type: owner })
    groupStore.save({ ...groupStore.groupOf(id), owner: heir.memberId })
    tellMembers(id, [heir.memberId])
  }

  const fields = ['name', 'portrait', 'extra', 'mute', 'joinType', 'privateChat', 'searchable'] as const
  const noticeOf = (field: number, operator: string, value: string): GroupNotificationContent | undefined =>
    [
      () => new notices.ChangeGroupNameNotification(operator, value),
      () => new notices.ChangeGroupPortraitNotification(operator),
      () => new notices.ModifyGroupExtraNotification(operator, value),
      () => new notices.GroupMuteNotificationContent(operator, Number(value)),
      () => new notices.GroupJoinTypeNotificationContent(operator, Number(value)),
      () => new notices.GroupPrivateChatNotificationContent(operator, Number(value)),
    ][field]?.()

  const handlers = {
    createGroup: ({ name, portrait, extra, type, members, notice }, { person, userId }) =>
      atomic(() => {
        const id = `g${messageStore.nextUid().toString(36)}`
        const others = stillHere([...new Set(members)].filter(member => member !== person))
        if (!others.length || others.length > 500 || !isPortrait(portrait)) refuse(refusal.badRequest)
        if (made.isReached(person, mostADay)) {
          accountLimits.tell(userId, `has made ${mostADay} groups today`)
          refuse(refusal.tooLarge)
        }
        made.count(86_400_000, person)
        const now = Date.now()
        const group: WireGroup = {
          target: id,
          name: name.slice(0, longestName),
          portrait,
          owner: person,
          type,
          memberCount: 0,
          extra,
          mute: 0,
          joinType: 2,
          privateChat: 0,
          searchable: 0,
          updateDt: now,
          memberUpdateDt: now,
        }
        const since = messageStore.last()
        enterGroup(id, [person, ...others], { since })
        groupStore.change(id, [person], { type: owner, createDt: now - 1 })
        groupStore.save(group)
        tellOf(id)
        announce(
          id,
          person,
          Object.assign(new notices.CreateGroupNotification(person, group.name), { extra: notice?.extra }),
        )
        return { groupId: id }
      }),

    addMembers: ({ groupId, members, extra }, { person }) =>
      atomic(() => {
        const group = groupStore.groupOf(groupId)
        const { type } = groupStore.memberOf(groupId, person)
        if (group.type === 1 && group.joinType === 2 && ![manager, owner].includes(type)) refuse(refusal.noRight)
        const known = groupStore.members(groupId)
        const added = stillHere(members.filter(member => !known.has(member)))
        if (known.size + added.length > 500) refuse(refusal.tooLarge)
        if (!added.length) return {}
        enterGroup(groupId, added, { since: messageStore.last(), extra })
        groupStore.save({ ...group, memberUpdateDt: Date.now() })
        tellOf(groupId)
        announce(groupId, person, new notices.AddGroupMemberNotification(person, added))
        return {}
      }),

    removeMembers: ({ groupId, members }, { person }) =>
      atomic(() => {
        leads(groupId, person)
        const known = groupStore.members(groupId)
        const gone = members.filter(member => known.has(member))
        if (!gone.length) refuse(refusal.notMember)
        // Only the owner sends a manager away.
        const spared = groupStore.memberOf(groupId, person).type === owner ? [owner] : [owner, manager]
        if (gone.some(member => spared.includes(known.get(member)!.type))) refuse(refusal.noRight)
        leaveGroup(groupId, person, new notices.KickoffGroupMemberNotification(person, gone), { members: gone })
        return {}
      }),

    quitGroup: ({ groupId }, { person }) =>
      atomic(() => {
        quit(groupId, person)
        return {}
      }),

    dismissGroup: ({ groupId }, { person }) =>
      atomic(() => {
        if (groupStore.memberOf(groupId, person).type !== owner) refuse(refusal.noRight)
        const everybody = [...groupStore.members(groupId).keys()]
        const message = announce(groupId, person, new notices.DismissGroupNotification(person), { also: everybody })
        messageStore.leave(everybody, groupChatId(groupId), message.uid)
        groupStore.end(groupId)
        return {}
      }),

    modifyGroup: ({ groupId, field, value: given }, { person }) =>
      atomic(() => {
        leads(groupId, person)
        const name = fields[field] ?? refuse(refusal.badRequest)
        const value = name === 'name' ? given.slice(0, longestName) : given
        if ((name === 'name' && !value.trim()) || (name === 'portrait' && !isPortrait(value)))
          refuse(refusal.badRequest)
        if (field > 2 && !/^[012]$/.test(value)) refuse(refusal.badRequest)
        groupStore.save({ ...groupStore.groupOf(groupId), [name]: field > 2 ? Number(value) : value })
        tellOf(groupId)
        const notice = noticeOf(field, person, value)
        if (notice) announce(groupId, person, notice)
        return {}
      }),

    transferGroup: ({ groupId, owner: heir }, { person }) =>
      atomic(() => {
        if (groupStore.memberOf(groupId, person).type !== owner) refuse(refusal.noRight)
        groupStore.memberOf(groupId, heir)
        groupStore.change(groupId, [person], { type: 0 })
        groupStore.change(groupId, [heir], { type: owner })
        groupStore.save({ ...groupStore.groupOf(groupId), owner: heir, memberUpdateDt: Date.now() })
        tellOf(groupId)
        tellMembers(groupId, [person, heir])
        announce(groupId, person, new notices.TransferGroupOwnerNotification(person, heir))
        return {}
      }),

    setMemberType: ({ groupId, members, role }, { person }) =>
      atomic(() => {
        leads(groupId, person)
        const known = groupStore.members(groupId)
        const before = members.map(member => (known.get(member) ?? refuse(refusal.notMember)).type)
        if ((role === manager || before.includes(manager)) && groupStore.memberOf(groupId, person).type !== owner)
          refuse(refusal.noRight)
        if (before.includes(owner) || ![0, manager, muted, allowed].includes(role)) refuse(refusal.badRequest)
        groupStore.change(groupId, members, { type: role })
        groupStore.save({ ...groupStore.groupOf(groupId), memberUpdateDt: Date.now() })
        tellMembers(groupId, members)
        const was = role || before[0]
        const set = role ? 1 : 0
        announce(
          groupId,
          person,
          was === muted
            ? new notices.MuteGroupMemberNotificationContent(person, set, members)
            : was === allowed
              ? new notices.AllowGroupMemberNotificationContent(person, set, members)
              : new notices.GroupSetManagerNotificationContent(person, set, members),
        )
        return {}
      }),

    memberAlias: ({ groupId, memberId, alias, extra }, { person }) =>
      atomic(() => {
        if (memberId !== person) leads(groupId, person)
        groupStore.memberOf(groupId, memberId)
        groupStore.change(groupId, [memberId], {
          ...(alias === undefined ? {} : { alias: alias.slice(0, 40) }),
          ...(extra === undefined ? {} : { extra }),
        })
        groupStore.save({ ...groupStore.groupOf(groupId), memberUpdateDt: Date.now() })
        tellMembers(groupId, [memberId])
        for (const notice of [
          alias !== undefined && new notices.ModifyGroupAliasNotification(person, alias),
          extra !== undefined && new notices.ModifyGroupMemberExtraNotification(person, extra),
        ])
          if (notice) announce(groupId, person, Object.assign(notice, memberId === person ? {} : { memberId }))
        return {}
      }),
  } satisfies Partial<RequestHandlers>

  /**
   * A group belongs to the companies for which all others in it work, or where there is none to all of theirs: who has
   * left one of these since they came, and works for none, has no part in it any more. One of their own stays theirs unless
   * it was for one company alone.
   */
  const overFor = (userId: UserId, isComing = (_: OrganizationId) => false) => {
    const person = staff.accounts.get(userId)?.imId ?? ''
    const isGone = !staff.worksHere(userId) && !staff.organizations.ids({}).some(isComing)
    const isOver = ({ target, owner }: WireGroup) => {
      if (isGone) return true
      const others = [...groupStore.members(target).keys()].filter(other => other !== person)
      const theirs = [...people.companiesOf(others).values()]
      const all = [...new Set(theirs.flatMap(own => [...own]))]
      const shared = all.filter(id => theirs.every(own => own.has(id)))
      const homes = shared.length || owner === person ? shared : all
      if (homes.some(id => staff.membership(userId, id) || isComing(id))) return false
      // Whoever was asked in again is a guest.
      const time = { from: groupStore.memberOf(target, person).createDt }
      return staff.left.count({ userId, organizationId: homes, time, closedBy: null }) > 0
    }
    return { person, isOver }
  }
  staff.whenLeaving('chat groups', ({ userId, organizationId, joined, neverCame }) => {
    const isComing = (id: OrganizationId) => id !== organizationId && staff.coming(id).some(it => it.userId === userId)
    const { person, isOver } = overFor(userId, isComing)
    for (const { target } of groupStore.of(person).filter(isOver)) {
      // By a slip they were let in where they were a guest: that they are again.
      const isGuest = neverCame && staff.worksHere(userId) && groupStore.memberOf(target, person).createDt < joined
      if (!isGuest) quit(target, person)
    }
  })
  store.steps([
    {
      name: 'chat groups of companies that people have left',
      run() {
        // Who was only locked out keeps everything.
        const locked = staff.left.values('userId', { closedBy: { from: '' } })
        for (const userId of staff.left.values('userId').filter(it => !locked.includes(it))) {
          const { person, isOver } = overFor(userId)
          for (const { target, owner } of groupStore.of(person).filter(isOver)) {
            // Whom the owner works with has stayed until now.
            const isGuest = [...people.companiesOf([owner]).get(owner)!].some(id => staff.membership(userId, id))
            if (!isGuest) quit(target, person, { isSilent: !staff.worksHere(userId) })
          }
        }
      },
    },
  ])

  return {
    handlers,
    /** Whether a group belongs to a company that somebody has left today: they are in it until midnight, as a slip may give all back. */
    isClosedTo: (userId: UserId, groupId: string) =>
      staff.held(userId).some(place => place.heldUntil) && overFor(userId).isOver(groupStore.groupOf(groupId)),
  }
}
