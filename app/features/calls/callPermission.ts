import { needsHttps } from '~/app/frame/needsHttps'
import { ask, toast } from '~/app/frame/dialogs'
import { avengineKit } from '~/app/im'

/** Who refuses learns why nothing happens. */
export const askForPermission = async (audioOnly: boolean) => {
  const devices = `麦克风${audioOnly ? '' : '和摄像头'}`
  const refusal = needsHttps(devices)
  if (refusal) return toast(refusal, 4000)
  // No page can open the browser's settings.
  await ask({
    title: '需要相关权限',
    content: `请在手机和浏览器设置中允许使用${devices}`,
    confirm: '知道了',
    cancel: '',
  })
}

/** Whether a call may use microphone and camera. */
export const checkAVPermission = async (audioOnly: boolean, patience?: number): Promise<boolean> => {
  const isAllowed = await avengineKit.plugin.check(audioOnly, patience)
  if (!isAllowed) void askForPermission(audioOnly)
  return isAllowed
}
