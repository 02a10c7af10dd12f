import { shallowRef } from 'vue'
import type { Envelope } from '~/model/api/service'
import { isExplained } from '~/app/common/codes'
import { toast } from '~/app/frame/messages'

/** What the office says to one question. Asked again, the last answer counts; a refusal leaves what stands there. */
export const useReply = <T>(ask: () => Promise<Envelope<T>>) => {
  const data = shallowRef<T>()
  let turn = 0
  const read = async () => {
    const mine = ++turn
    const reply = await ask().catch(() => undefined)
    if (!reply || mine !== turn) return
    if (reply.code) return void (isExplained(reply.code) || toast(reply.msg))
    data.value = reply.data
  }
  return { data, read }
}
