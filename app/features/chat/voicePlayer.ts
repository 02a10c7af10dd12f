import { onUnmounted, watch } from 'vue'
import { Config, type SoundMessageContent } from '~/model/im'
import { shown } from '~/app/frame/files'
import { store } from '~/app/im/store'

/** Plays the store's current voice message, one at a time. */
export const playVoices = () => {
  let player: HTMLAudioElement | undefined
  const stop = () => {
    player?.pause()
    player?.remove()
    player = undefined
  }
  watch(
    () => store.state.conversation.currentVoiceMessage,
    message => {
      stop()
      if (!message) return
      const { localPath, remotePath } = message.messageContent as SoundMessageContent
      const mine = (player = new Audio(shown(localPath) || Config.AMR_TO_MP3_SERVER_ADDRESS + remotePath))
      const end = () => {
        message._isPlaying = false
        if (player === mine) store.playVoice(null)
      }
      mine.onplaying = () => (message._isPlaying = true)
      mine.onended = mine.onerror = end
      // There it is found when its line has died, and begins anew.
      document.body.append(mine)
      mine.play().catch(({ name }) => name === 'AbortError' || end())
    },
  )
  onUnmounted(() => {
    store.playVoice(null)
    stop()
  })
}
