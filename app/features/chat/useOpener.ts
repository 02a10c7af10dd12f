import { onMounted } from 'vue'
import { backPages, topPage, usePage } from '~/app/frame/pages'

/** What it was opened for doesn't outlive a reload, or an update from a version whose addresses said less: then the page goes again. */
export const goesWithout = (isGiven: () => boolean) => {
  const page = usePage()
  onMounted(() => setTimeout(() => !isGiven() && topPage() === page && backPages()))
}

/** The line to the page that opened this one, and what it hands over. */
export const useOpener = <Options>(event: string, take: (options: Options) => void) => {
  const page = usePage()
  let isGiven = false
  page.opener.on<Options>(event, options => {
    isGiven = true
    take(options)
  })
  goesWithout(() => isGiven)
  return page.opener
}
