import { usePagedList } from '~/app/common/lists/pagedList'
import { showReply } from '~/app/common/showReply'
import { useSubmit } from '~/app/common/useSubmit'
import { onPageShow } from '~/app/frame/pageEvents'
import type { Part } from './ruleDraft'

/** Cards of a rule's part, read again at each show; what is done with one is said by the office. */
export const usePart = <Entry extends object>(part: Pick<Part<Entry>, 'list' | 'remove'>) => {
  const list = usePagedList<Entry>(() => part.list())
  const { press } = useSubmit()
  onPageShow(list.reload)
  return {
    ...list,
    remove: (entry: Entry, at: number) =>
      press(async () => {
        if (showReply(await part.remove(entry, at))) await list.reload()
      }),
  }
}
export type PartOf<Entry extends object> = ReturnType<typeof usePart<Entry>>
