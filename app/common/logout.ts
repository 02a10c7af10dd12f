import { loginApi } from '~/model/api'
import { quietly } from '~/model/api/service'
import { showLoading } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { relaunch } from '~/app/frame/pages'
import { isUnclear } from './errorCodes'
import { connectMessages, forgetAll, mayDropUnsent, messaging } from './session'
import { isOA } from './buildSettings'

/**
 * The edition for the office ends the session there first, and keeps the list of downloaded files. The one for projects
 * waits for no answer.
 */
export const logOut = async () => {
  if (!(await mayDropUnsent({ content: '退出登录后将从本机删除', confirm: '退出登录' }))) return
  const hide = showLoading('退出中请稍后')
  try {
    const client = await messaging()
    // Until the office has answered, the chats and what waits in them stay.
    client.disconnect(!isOA)
    await new Promise(resolve => setTimeout(resolve, 1000))
    if (isOA) {
      const isHeard = await loginApi.quitlogin().then(
        ({ code }) => !isUnclear(code),
        () => false,
      )
      // Still logged in.
      if (!isHeard) return connectMessages()
      client.disconnect()
    } else void quietly(loginApi.quitlogin)().catch(reportFault)
    forgetAll(isOA ? ['micFileList'] : [])
    await relaunch('/pages/login/login')
  } finally {
    hide()
  }
}
