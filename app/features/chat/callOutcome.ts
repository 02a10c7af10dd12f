import { type CallStartMessageContent, MessageContentType as Type, MessageStatus } from '~/model/im'
import type { ShownMessage } from '~/app/im/store'
import { t } from '~/app/im/chatTexts'

/** How a call went, for the side that reads it. */
export const outcomeOf = ({ messageContent, direction }: ShownMessage) => {
  const { status, connectTime, endTime } = messageContent as CallStartMessageContent
  if (status === 0) return t(direction === 0 ? 'voip.not_answer' : 'voip.missed')
  if (status === 1) return t('voip.ongoing')
  return connectTime ? `${t('voip.duration')} : ${(endTime! - connectTime) / 1000}` : t('voip.desc')
}

export const isMissedCall = ({ messageContent, direction }: ShownMessage) =>
  direction === 1 &&
  messageContent?.type === Type.VOIP_CONTENT_TYPE_START &&
  (messageContent as CallStartMessageContent).status === 0

/** Hasn't left, and can be sent again: a call that failed can't. */
export const isUnsent = ({ messageContent, status }: ShownMessage) =>
  status === MessageStatus.SendFailure && messageContent?.type !== Type.VOIP_CONTENT_TYPE_START
