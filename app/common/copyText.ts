import { toast } from '~/app/frame/dialogs'

/** Over plain http there is no clipboard: there a selected field can still be copied. */
const write = async (text: string) => {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    const field = Object.assign(document.createElement('textarea'), { value: text, readOnly: true })
    field.style.cssText = 'position: fixed; top: 0; opacity: 0'
    document.body.append(field)
    field.select()
    const isDone = document.execCommand('copy')
    field.remove()
    return isDone
  }
}

/** An empty text takes nobody's clipboard away. `says`: where nothing else shows that it was copied. */
export const copyText = async (text: string, says = '') => {
  if (!text) return
  const told = (await write(text)) ? says : '复制失败'
  if (told) toast(told)
}
