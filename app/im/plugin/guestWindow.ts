import { otherWindow } from './activeWindow'
import type { LocalRecords } from './localRecords'
import { together } from './messageColumns'

/**
 * While another window has the messages, and until they have been read here, this window is a guest in the database. What
 * somebody writes here has ids and blocks far from those there; all that they do is done again with the records that come.
 */
export const createGuestWindow = (local: LocalRecords) => {
  /** Everything that the database holds is in memory. */
  let isWhole = false
  const isGuest = () => otherWindow.isActive || !isWhole

  const noIds = { from: 0, next: 0 }
  let ids = noIds
  const isOwn = (id: number) => id >= ids.from && id < ids.next
  local.newId = () => {
    if (!isGuest()) {
      // What has outlived its database kept its id.
      while (local.messages.has(local.place.nextId)) local.place.nextId++
      return local.place.nextId++
    }
    if (ids === noIds) {
      // Ids have 31 bits.
      const from = together * Math.floor(2 ** 23 * (1 + Math.random()))
      ids = { from, next: from }
    }
    return ids.next++
  }

  return {
    isGuest,
    /** Whether this window may write a message into the database. */
    mayWrite: (id: number) => !isGuest() || isOwn(id),

    /** Those in memory are gone: a block that is begun now holds nothing of before. */
    beginAnew() {
      isWhole = false
      ids = noIds
    },
    /** The records have been read. */
    settle() {
      isWhole = true
      if (!otherWindow.isActive) ids = noIds
    },

    /** What the user wrote, read and deleted as a guest, to be done again with the records that come: those in memory are old. */
    takeWritten() {
      isWhole = false
      const { gone } = local
      const read = [...local.chats.values()].filter(({ untold }) => untold)
      const settings = [...local.settings.values()].filter(({ untold }) => untold)
      const unsent = [...local.unsent.values()].filter(({ id }) => isOwn(id))
      return () => {
        settings.forEach(local.putSetting)
        for (const kept of unsent)
          if (!local.messages.has(kept.id)) {
            local.chatOf(kept.chatId)
            local.addMessage({ ...kept })
          }
        for (const uid of gone.uids) {
          const kept = local.gone.uids.has(uid) ? undefined : local.uids().get(uid)
          if (kept) local.deleteHere(kept)
        }
        for (const [id, until] of gone.talks)
          if (until > (local.gone.talks.get(id) ?? 0)) local.clearChat(local.chatOf(id), until)
        for (const { id, readTime, hidden } of read) {
          const chat = local.chatOf(id)
          if (readTime > chat.readTime) local.updateChat(chat, { readTime, beyond: undefined, untold: true })
          if (hidden > chat.hidden) local.updateChat(chat, { hidden, timestamp: 0 })
        }
      }
    },
  }
}
