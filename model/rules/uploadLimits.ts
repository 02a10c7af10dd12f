/** Bytes from which on an upload is refused, and how that is said. */
export const largestUpload = 1_048_576_000
export const uploadTooLarge = '文件最大支持1GB'

/** The same for what is sent in a chat. */
export const largestInChat = 104_857_600
