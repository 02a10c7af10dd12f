import { ref } from 'vue'
import type { Envelope } from '~/model/api/service'
import { refusalOf } from '~/app/common/errorCodes'
import { showRefusal } from '~/app/common/showReply'
import { failureText, NoFault } from '~/app/frame/appFaults'

export class Refused extends NoFault {
  constructor(readonly why: boolean | string) {
    super()
  }
}

/** What the office has answered; where it refused, the page shows why. */
export const answerOf = <T>(reply: Envelope<T>) => {
  if (!showRefusal(reply)) return reply.data
  throw new Refused(refusalOf(reply))
}

/** Of what was thrown, as `Retry` tells it. */
export const whyOf = (error: unknown) => (error instanceof Refused ? error.why : failureText(error, '') || true)

/** Reads at once; what didn't arrive can be asked for again, see `Retry`. */
export const useRetry = (read: () => Promise<unknown>) => {
  const failed = ref<boolean | string>(false)
  const again = async () => {
    failed.value = await read().then(() => false, whyOf)
  }
  void again()
  return { failed, again }
}
