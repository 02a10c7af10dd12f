import { ask, toast } from '~/app/frame/messages'
import { avengineKit } from '~/app/im'

/** Whether a call may use microphone and camera; who refuses learns why nothing happens. */
export const checkAVPermission = async (audioOnly: boolean, patience?: number): Promise<boolean> => {
  if (await avengineKit.plugin.check(audioOnly, patience)) return true
  // No page can open the browser's settings.
  void ask({ content: '需要相关权限', confirm: '设置' }).then(yes => yes && toast(`请在浏览器的网站设置中允许使用麦克风${audioOnly ? '' : '和摄像头'}`, 4000))
  return false
}
