import { type ImageMessageContent, type MessageContent, MessageContentType as Type } from '~/model/im'

/** The small picture that travels in a picture's or film's message. */
export const thumbnailOf = (content: MessageContent | undefined) => {
  const { type, thumbnail } = (content ?? {}) as Partial<ImageMessageContent>
  return thumbnail && (type === Type.Image || type === Type.Video) ? `data:image/jpeg;base64,${thumbnail}` : ''
}
