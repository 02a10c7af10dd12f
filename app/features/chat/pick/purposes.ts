import type { UserInfo } from '~/model/im'
import { isServant } from '~/model/im/wire'
import { callPurposes } from '~/app/features/calls'
import { $go2ConversationPage } from '~/app/common/pageHelpers'
import { toast } from '~/app/frame/dialogs'
import { qln } from '~/app/im'
import { store } from '~/app/im/store'
import { t } from '~/app/im/chatTexts'

/** The address of the picker tells all that it is for, so it does after a reload. */
export interface PickQuery {
  purpose: 'group' | 'groupWith' | 'add' | 'remove' | 'call' | 'invite'
  /** The group, or the other person of a chat. */
  target?: string
  audioOnly?: boolean
  /** Only these of the contacts. */
  among?: string[]
  /** Of those who have some. */
  organizations?: Record<string, { name: string }[]>
}

interface Purpose {
  button: string
  users(query: PickQuery): UserInfo[]
  /** No letters stand between the names. */
  isPlain?: boolean
  /** Who is there already: ticked, and not to be taken out. */
  fixed?(query: PickQuery): string[]
  /** So many may be picked beside them; `full` says so to whoever picks more. */
  room?(query: PickQuery): { left: number; full: string }
  /** The picker has closed. */
  done(ids: string[], query: PickQuery): void
}

const contacts = ({ among, organizations }: PickQuery) => {
  const { favContactList, friendList } = store.state.contact
  const offered = among && new Set(among)
  return [...favContactList, ...friendList]
    .filter(({ uid }) => !isServant(uid) && (!offered || offered.has(uid)))
    .map(user => ({ ...user, organizations: organizations?.[user.uid] }))
}
const others = ({ target }: PickQuery) => store.getGroupMemberUserInfos(target!, false)
const begin = (ids: string[]) => store.createConversation(ids, $go2ConversationPage)

export const purposes: Record<PickQuery['purpose'], Purpose> = {
  ...callPurposes,
  group: { button: '确定', users: contacts, done: begin },
  groupWith: {
    button: t('common.add'),
    users: contacts,
    fixed: ({ target }) => [target!],
    done: (ids, { target }) => begin([...ids, target!]),
  },
  add: {
    button: t('common.add'),
    users: contacts,
    fixed: query => others(query).map(({ uid }) => uid),
    done: (ids, { target }) =>
      qln.addGroupMembers(target!, ids, null, [0], undefined, undefined, (code: number) =>
        toast(`邀请新成员失败 ${code}`),
      ),
  },
  remove: {
    button: t('common.remove'),
    users: others,
    isPlain: true,
    done: (ids, { target }) =>
      qln.kickoffGroupMembers(target!, ids, [0], undefined, undefined, (code: number) =>
        toast(`踢除群成员失败${code}`),
      ),
  },
}
