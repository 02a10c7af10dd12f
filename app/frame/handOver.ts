import { systemInfo } from './device'

/**
 * Into the phone's downloads, from where its album takes pictures; on Apple's phones only the share sheet leads there.
 * False when its user has closed that.
 */
export const handOver = async (file: File) => {
  if (systemInfo().platform === 'ios' && navigator.canShare?.({ files: [file] })) {
    const why = await navigator.share({ files: [file] }).then(
      () => '',
      ({ name }: Error) => name,
    )
    // Some time after the tap it may no longer open.
    if (!why || why === 'AbortError') return !why
  }
  const href = URL.createObjectURL(file)
  Object.assign(document.createElement('a'), { href, download: file.name }).click()
  setTimeout(() => URL.revokeObjectURL(href), 60_000)
  return true
}
