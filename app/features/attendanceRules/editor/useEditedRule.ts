import { computed, ref, watch } from 'vue'
import type { Envelope, Page } from '~/model/api/service'
import type { ClockRule, RuleMember } from '~/model/records/attendance'
import { drafts } from '~/app/common/form/drafts'
import type { PickName } from '~/app/common/people/pickerPages'
import { usePick } from '~/app/common/people/usePick'
import { isOwnOffice } from '~/app/common/request'
import { answerOf, Refused, useRetry } from '~/app/common/useRetry'
import { ask, toast } from '~/app/frame/dialogs'
import { onPageShow, onPullDown } from '~/app/frame/pageEvents'
import { usePage } from '~/app/frame/pages'
import { pageWork } from '~/app/frame/pageWork'
import { type Draft, draftOf, emptyDraft } from '../ruleDraft'
import type { Node } from '../pickedMembers'
import { changesOf, clashText, draftFrom, openedOf, rebased } from './ruleChanges'

interface Options {
  /** Of one that isn't made yet, nothing can be read. */
  read?: (isFirst: boolean) => Promise<Envelope<Page<ClockRule>>>
  /** Said where there is none. */
  missing: string
  /** Whom the office is told of. */
  bound: (nodes: Node[]) => RuleMember[]
}

/**
 * A rule in its editor. What was changed here waits for the button, and when the page is closed for the next editor of
 * the same rule; everything else is as the office has it.
 */
export const useEditedRule = ({ read, missing, bound }: Options) => {
  const page = usePage()
  const draft = draftOf(page.id)
  const { change } = draft
  const rule = computed(draft.get)
  const before = pageWork('clockOpened', page.id)

  const whole = computed(() => {
    const { id: _, members, spared, ...terms } = rule.value
    return { ...terms, ruleMembers: bound(members), ruleWhiteList: bound(spared) }
  })
  const changes = computed(() => before.value && changesOf(before.value, whole.value))
  /** Parts and settings of a saved rule that the office doesn't know yet. */
  const unsaved = computed(() => {
    const { ruleCommutingParams = [], changed, clockType: _, ...parts } = changes.value ?? {}
    return new Set([...Object.keys(parts), ...ruleCommutingParams.map(({ code }) => code)])
  })
  const isChanged = () =>
    before.value ? unsaved.value.size > 0 : JSON.stringify(rule.value) !== JSON.stringify(emptyDraft())

  const left = drafts<{ rule: Draft; before?: ClockRule }>(page, () =>
    isChanged() ? { rule: rule.value, before: before.value } : undefined,
  )
  const earlier = draft.isBegun() ? undefined : left.takeUp()
  if (earlier?.rule) {
    before.value = earlier.before
    change(earlier.rule)
  }
  const isTakenUp = ref(isChanged())

  const load = async () => {
    const [found] = answerOf(await read!(!isReady.value)).records
    if (!found) {
      toast(missing)
      throw new Refused(missing)
    }
    const { rule: now, clashes } = before.value
      ? rebased(rule.value, before.value, found)
      : { rule: draftFrom(found), clashes: [] }
    before.value = found
    change(now)
    isReady.value = true
    return clashes
  }
  const tell = (clashes: string[]) => ask({ content: clashText(clashes), cancel: '' })
  const isReady = ref(!read)
  const { failed, again } = useRetry(async () => {
    const clashes = read ? await load() : []
    if (clashes.length) void tell(clashes)
  })
  onPageShow(() => void (isReady.value && again()))
  onPullDown(again)

  return {
    rule,
    change,
    before,
    whole,
    unsaved,
    isReady,
    failed,
    again,
    people(name: PickName, part: 'members' | 'spared') {
      const pick = usePick(name)
      watch(rule, now => (pick.people.value = now[part]), { immediate: true, flush: 'sync' })
      pick.onPicked(() => change({ [part]: pick.people.value }))
      return pick
    },
    /** The office has refused it: somebody else was quicker. */
    rebase: async () => void tell(await load()),
    /** Of a saved one, all that the button sends. */
    sent: () => ({
      ...changes.value!,
      ...(isOwnOffice() ? { opened: openedOf(before.value!, changes.value!) } : {}),
    }),
    isTakenUp,
    giveUp() {
      isTakenUp.value = false
      change(before.value ? draftFrom(before.value) : emptyDraft())
    },
    /** Sent: the next editor begins anew. */
    done: left.drop,
  }
}
