import type { Envelope } from '~/model/api/service'
import { toast } from '~/app/frame/dialogs'
import { isExplained } from './errorCodes'

type Answer = Pick<Envelope, 'code' | 'msg'>

/** Says why the office refuses; whether it does. */
export const showRefusal = ({ code, msg }: Answer) => {
  if (code && !isExplained(code)) toast(msg)
  return !!code
}

/** Says what came of it, in the office's words or in the app's own; whether the office agrees. */
export const showReply = (reply: Answer, done = reply.msg) => {
  const isAgreed = !showRefusal(reply)
  if (isAgreed) toast(done)
  return isAgreed
}
