import { onUnmounted } from 'vue'
import { backPages, usePage } from '~/app/frame/pages'

/** The line to the page that opened this one, and what it hands over: after a reload nobody does, and the page goes back. */
export const useOpener = <Options>(event: string, take: (options: Options) => void) => {
  const { opener } = usePage()
  const alone = setTimeout(() => backPages(), 1000)
  onUnmounted(() => clearTimeout(alone))
  opener.on<Options>(event, given => {
    clearTimeout(alone)
    take(given)
  })
  return opener
}
