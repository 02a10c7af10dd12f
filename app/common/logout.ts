import { loginApi } from '~/model/api'
import { showLoading } from '~/app/frame/dialogs'
import { relaunch } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { isUnclear } from './errorCodes'
import { dropDrafts } from './form/drafts'
import { connectMessages, messaging } from './session'
import { isOA } from './buildSettings'

/** Ends the session on the server first; the list of downloaded files outlives it in the OA edition. */
export const logOut = async () => {
  const hide = showLoading('退出中请稍后')
  try {
    const client = await messaging()
    // Until the office has answered, the chats and what waits in them stay.
    client.disconnect(!isOA)
    await new Promise(resolve => setTimeout(resolve, 1000))
    let files: unknown
    if (isOA) {
      const isHeard = await loginApi.quitlogin().then(
        ({ code }) => !isUnclear(code),
        () => false,
      )
      // Still logged in.
      if (!isHeard) return connectMessages()
      client.disconnect()
      files = storage.get('micFileList') ?? []
    }
    storage.clear()
    dropDrafts()
    if (files) storage.set('micFileList', files)
    await relaunch('/pages/login/login')
  } finally {
    hide()
  }
}
