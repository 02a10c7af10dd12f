import { ref, shallowRef } from 'vue'
import type { Envelope } from '~/model/api/service'
import { refusalOf } from '~/app/common/errorCodes'
import { showRefusal } from '~/app/common/showReply'
import { whyOf } from '~/app/common/useRetry'

/** What the office says to one question. Asked again, the last answer counts; a refusal leaves what stands there. */
export const useReply = <T>(ask: () => Promise<Envelope<T>>) => {
  const data = shallowRef<T>()
  /** The line broke: pages without an answer offer to ask again. Or why the office shows nothing, in its words. See `Retry`. */
  const failed = ref<boolean | string>(false)
  let turn = 0
  const read = async () => {
    const mine = ++turn
    const reply = await ask().catch(whyOf)
    if (mine !== turn) return
    if (typeof reply !== 'object') return void (failed.value = reply)
    failed.value = data.value === undefined && refusalOf(reply)
    if (!showRefusal(reply)) data.value = reply.data
  }
  return { data, read, failed }
}
