import { computed } from 'vue'
import { useSubmit } from '~/app/common/useSubmit'
import { showLoading } from '~/app/frame/dialogs'
import type { PagedListOf } from './pagedList'
import type { useSelection } from './selection'

/** The button that ticks a whole paged list, or nothing of it: what hasn't come yet is read first. */
export const useTickAll = <T>(list: PagedListOf<T>, ticked: ReturnType<typeof useSelection<T>>) => {
  const { press } = useSubmit()
  return {
    isAll: computed(() => !!list.whole.value?.every(ticked.has)),
    tickAll: () =>
      press(async () => {
        await list.readAll().finally(showLoading())
        if (list.whole.value) ticked.all(list.whole.value)
      }),
  }
}
