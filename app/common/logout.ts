import { loginApi } from '~/model/api'
import { showLoading } from '~/app/frame/messages'
import { relaunch } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { dropDrafts } from './form/drafts'
import { messaging } from './session'
import { util } from './util'

/** Ends the session on the server first; the list of downloaded files outlives it in the OA edition. */
export const logOut = async () => {
  const hide = showLoading('退出中请稍后')
  try {
    const client = await messaging()
    client.leaving(true)
    client.disconnect()
    await new Promise(resolve => setTimeout(resolve, 1000))
    let files: unknown
    if (util.currentProject === 'OA') {
      try {
        await loginApi.quitlogin()
      } catch {
        // Still logged in: the messages come back.
        return client.leaving(false)
      }
      files = storage.get('micFileList') ?? []
    }
    storage.clear()
    dropDrafts()
    if (files) storage.set('micFileList', files)
    await relaunch('/pages/login/login')
    client.leaving(false)
  } finally {
    hide()
  }
}
