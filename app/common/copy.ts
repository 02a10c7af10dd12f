import { toast } from '~/app/frame/messages'

/** Over plain http there is no clipboard: there a selected field can still be copied. */
export const copy = async (text: string) => {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    const field = Object.assign(document.createElement('textarea'), { value: text, readOnly: true })
    field.style.cssText = 'position: fixed; top: 0; opacity: 0'
    document.body.append(field)
    field.select()
    if (!document.execCommand('copy')) toast('复制失败')
    field.remove()
  }
}
