import type { Envelope } from '~/model/api/service'
import { toast } from '~/app/frame/dialogs'
import { isExplained } from './errorCodes'

/** Says what the office answers; whether it agrees. */
export const showReply = ({ code, msg }: Pick<Envelope, 'code' | 'msg'>) => {
  if (!isExplained(code)) toast(msg)
  return code === 0
}
