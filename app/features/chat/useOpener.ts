import { finish } from '~/app/frame/history'
import { topPage, usePage } from '~/app/frame/pages'

/** The line to the page that opened this one, and what it hands over: after a reload nobody does, and the page below opens instead. */
export const useOpener = <Options>(event: string, take: (options: Options) => void) => {
  const page = usePage()
  if (topPage() === page) finish()
  page.opener.on<Options>(event, take)
  return page.opener
}
