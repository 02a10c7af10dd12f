import { vi } from 'vitest'
import { labelSize } from '~/app/common/gadgets/qrLabels'

// What the reader asks of a browser.
class Pixels {
  constructor(
    readonly data: Uint8ClampedArray,
    readonly width: number,
    readonly height: number,
  ) {}
}
vi.stubGlobal('ImageData', Pixels)

/** A canvas as far as labels need one; each letter is 16 px wide. */
export const paper = () => {
  const data = new Uint8ClampedArray(labelSize * labelSize * 4)
  const texts: { text: string; x: number; y: number; look: string }[] = []
  const pen = {
    fillStyle: '',
    font: '',
    fillRect(x: number, y: number, width: number, height: number) {
      for (let row = y; row < y + height; row++)
        for (let column = x; column < x + width; column++)
          data.set(pen.fillStyle === '#fff' ? [255, 255, 255, 255] : [0, 0, 0, 255], (row * labelSize + column) * 4)
    },
    measureText: (text: string) => ({ width: text.length * 16 }) as TextMetrics,
    fillText: (text: string, x: number, y: number) =>
      void texts.push({ text, x, y, look: `${pen.font} ${pen.fillStyle}` }),
  }
  const picture = new ImageData(data, labelSize, labelSize)
  const dark = () =>
    [...data.keys()]
      .filter(at => at % 4 === 0 && !data[at])
      .map(at => [(at / 4) % labelSize, Math.floor(at / 4 / labelSize)])
  return { pen, picture, texts, dark }
}
