import { systemInfo } from '~/app/frame/device'
import { handOver } from '~/app/frame/handOver'
import { ask, showLoading, toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { type QrCode, makeQrCode } from './makeQrCode'

export interface Label {
  /** What the code holds, and what stands below it. */
  text: string
  caption: string
}

type Pen = Pick<CanvasRenderingContext2D, 'fillStyle' | 'font' | 'fillRect' | 'fillText' | 'measureText'>

export const labelSize = 250
/** So many pixels for each: on paper fewer are blurred. */
const density = 3

export const drawLabel = (pen: Pen, { size, runs }: QrCode, caption: string, scale = 1) => {
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, labelSize, labelSize)
  pen.fillStyle = '#000'
  // Edges on whole pixels stay sharp in print.
  const edge = (cell: number) => Math.round((52.5 + (cell * 150) / size) * scale) / scale
  for (const [x, y, width] of runs) pen.fillRect(edge(x), edge(y), edge(x + width) - edge(x), edge(y + 1) - edge(y))
  pen.fillStyle = '#333'
  pen.font = '16px sans-serif'
  pen.fillText(caption, Math.max(0, (255 - pen.measureText(caption).width) / 2), 226.5)
}

const pictureOf = async ({ text, caption }: Label) => {
  const side = labelSize * density
  const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side })
  const pen = canvas.getContext('2d')!
  pen.scale(density, density)
  drawLabel(pen, await makeQrCode(text), caption, density)
  const blob = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve))
  if (!blob) throw new Error('no picture')
  return new File([blob], `${caption}.png`, { type: blob.type })
}

const isCalled = (error: unknown, name: string) => error instanceof Error && error.name === name
const share = async (files: File[]) => {
  try {
    await navigator.share({ files })
  } catch (error) {
    if (!isCalled(error, 'NotAllowedError')) throw error
    // Many take longer to make than a press counts.
    if (!(await ask({ content: `${files.length}个点位码已生成`, confirm: '保存' }))) return false
    await navigator.share({ files })
  }
  return true
}

/** Puts printable QR labels into the phone's album; whether all are there. */
export const saveLabels = async (labels: Label[]) => {
  if (!labels.length) {
    toast('请选择需要生成的点位码')
    return false
  }
  const hide = showLoading('保存中请稍后')
  try {
    // On Apple's phones only the share sheet leads into the album, and it takes all at once.
    const files: File[] = []
    const shares = systemInfo().platform === 'ios' && !!navigator.canShare
    for (const label of labels) {
      const file = await pictureOf(label)
      if (shares) files.push(file)
      else {
        await handOver(file)
        // Browsers drop some of many downloads that come at once.
        await new Promise(resolve => setTimeout(resolve, 200))
      }
    }
    hide()
    if (shares && !(await share(files))) return false
    toast('保存相册成功')
    return true
  } catch (error) {
    // Closed again: nothing has failed.
    if (isCalled(error, 'AbortError')) return false
    reportFault(error)
    toast('生成失败', 2000)
    return false
  } finally {
    hide()
  }
}
