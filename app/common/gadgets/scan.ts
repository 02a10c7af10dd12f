import { createApp } from 'vue'
import { openAbove } from '~/app/frame/above'

/** The text of a QR code that the user holds before the camera or has as a picture; undefined when they give it up. */
export const scan = async () => {
  const { default: Scanner } = await import('./Scanner.vue')
  return new Promise<string | undefined>(resolve => {
    const answer = (text?: string) => {
      closed()
      scanner.unmount()
      place.remove()
      resolve(text)
    }
    const closed = openAbove(answer)
    const place = document.querySelector('#app')!.appendChild(document.createElement('div'))
    const scanner = createApp(Scanner, { onAnswer: answer })
    scanner.mount(place)
  })
}
