import { usePage } from '~/app/frame/pages'

/** The line to the page that opened this one, and what it hands over: after a reload nobody does, and the page stays empty. */
export const useOpener = <Options>(event: string, take: (options: Options) => void) => {
  const { opener } = usePage()
  opener.on<Options>(event, take)
  return opener
}
