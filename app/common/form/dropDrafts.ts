export const prefix = 'draft.'
export const inStorage = (storage: Storage) => Object.keys(storage).filter(key => key.startsWith(prefix))

/** Pages that are still open when all drafts go leave none behind. */
export let dropped = 0
/** Somebody else may use this phone next. */
export const dropDrafts = () => {
  dropped++
  for (const storage of [sessionStorage, localStorage]) for (const key of inStorage(storage)) storage.removeItem(key)
}
