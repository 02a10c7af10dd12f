import { onBeforeUnmount, type ShallowRef } from 'vue'

/** The camera behind this film, as long as the component lives. */
export const useCamera = (film: Readonly<ShallowRef<HTMLVideoElement | null>>, facingMode: 'user' | 'environment') => {
  let stream: MediaStream | undefined
  const stop = () => stream?.getTracks().forEach(track => track.stop())
  const camera = {
    isOpen: true,
    /** Fails where there is none; plain http pages get no camera at all. */
    async open() {
      stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode, width: { ideal: 1280 } } })
      if (camera.isOpen) film.value!.srcObject = stream
      else stop()
    },
    track: () => stream?.getVideoTracks()[0],
  }
  onBeforeUnmount(() => {
    camera.isOpen = false
    // WebKit can hang when a camera ends whose picture is just being drawn.
    film.value!.srcObject = null
    stop()
  })
  return camera
}
