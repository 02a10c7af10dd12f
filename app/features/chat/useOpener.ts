import { onMounted } from 'vue'
import { backPages, topPage, usePage } from '~/app/frame/pages'

/** The line to the page that opened this one, and what it hands over: after a reload nobody does, and the page goes again. */
export const useOpener = <Options>(event: string, take: (options: Options) => void) => {
  const page = usePage()
  let isGiven = false
  page.opener.on<Options>(event, options => {
    isGiven = true
    take(options)
  })
  onMounted(() => setTimeout(() => !isGiven && topPage() === page && backPages()))
  return page.opener
}
