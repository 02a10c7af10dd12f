export const scaledDown = (
  source: CanvasImageSource,
  { width, height, most }: { width: number; height: number; most: number },
) => {
  const scale = Math.min(1, most / Math.max(width, height))
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.round(width * scale) || 1,
    height: Math.round(height * scale) || 1,
  })
  const context = canvas.getContext('2d')!
  // JPEG knows no transparency: it would turn black.
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(source, 0, 0, canvas.width, canvas.height)
  return canvas
}

/** As many dots as 2000 × 1500: a long screenshot keeps a width at which it can be read. */
const mostDots = 3e6
const lightEnough = 1_500_000
const readEverywhere = ['image/jpeg', 'image/png', 'image/gif', 'image/webp']

/** Big photos are scaled and stand upright, whoever shows them; rejects when this browser can't read it. */
export const makeSmaller = async (file: File) => {
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' })
  const { width, height } = bitmap
  const most = Math.max(width, height) * Math.sqrt(mostDots / (width * height))
  const canvas = scaledDown(bitmap, { width, height, most })
  bitmap.close()
  const goesAsItIs =
    file.type === 'image/gif' ||
    (readEverywhere.includes(file.type) && canvas.width === width && file.size < lightEnough)
  const blob = goesAsItIs ? null : await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/jpeg', 0.85))
  if (!blob) return { light: file, canvas, width, height }
  return {
    light: new File([blob], `${file.name.replace(/\.\w+$/, '')}.jpg`, { type: 'image/jpeg' }),
    canvas,
    width: canvas.width,
    height: canvas.height,
  }
}

/** A photo as it travels; one that this browser can't read goes as it is. */
export const lighten = (file: File) =>
  makeSmaller(file).then(
    ({ light }) => light,
    () => file,
  )
