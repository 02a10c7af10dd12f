import { ref, shallowRef } from 'vue'
import type { Envelope } from '~/model/api/service'
import { isExplained } from '~/app/common/codes'
import { toast } from '~/app/frame/messages'

/** What the office says to one question. Asked again, the last answer counts; a refusal leaves what stands there. */
export const useReply = <T>(ask: () => Promise<Envelope<T>>) => {
  const data = shallowRef<T>()
  /** The line broke, or there is nothing to show: pages without an answer offer to ask again. */
  const failed = ref(false)
  let turn = 0
  const read = async () => {
    const mine = ++turn
    const reply = await ask().catch(() => undefined)
    if (mine !== turn) return
    failed.value = !reply || (!!reply.code && data.value === undefined)
    if (!reply) return
    if (reply.code) return void (isExplained(reply.code) || toast(reply.msg))
    data.value = reply.data
  }
  return { data, read, failed }
}
