import { choose } from '~/app/frame/dialogs'
import { backPages, usePage } from '~/app/frame/pages'

/** What is too personal to lie on a phone is gone with its page: whoever goes back says so. */
export const askBeforeLeaving = (isTyped: () => unknown) => {
  usePage().mayLeave = () => {
    if (!isTyped()) return true
    void choose(['继续填写', '放弃修改'], '修改尚未保存', '放弃修改').then(at => at === 1 && backPages())
    return false
  }
}
