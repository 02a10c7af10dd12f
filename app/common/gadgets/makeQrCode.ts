import { fetchCode } from '~/app/frame/appVersion'

/** A QR code in cells: the dark ones of each row as runs of [x, y, width]. */
export interface QrCode {
  size: number
  runs: [x: number, y: number, width: number][]
}

export const makeQrCode = async (text: string): Promise<QrCode> => {
  const { create } = await fetchCode(() => import('qrcode'))
  const { size, data } = create(text).modules
  const runs: QrCode['runs'] = []
  for (let y = 0; y < size; y++)
    for (let x = 0; x < size; x++) {
      if (!data[y * size + x]) continue
      if (x && data[y * size + x - 1]) runs.at(-1)![2]++
      else runs.push([x, y, 1])
    }
  return { size, runs }
}
