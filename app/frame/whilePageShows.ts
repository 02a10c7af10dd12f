import { TransferError } from './http'
import { topPage } from './pages'

/** Waits together with the page that has the screen: whoever has gone elsewhere by then is left alone by all that would follow. */
export const here = async <T>(work: T | Promise<T>): Promise<T> => {
  const page = topPage()
  const found = await work
  if (topPage() !== page) throw new TransferError('cancelled')
  return found
}
