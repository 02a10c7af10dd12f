import { createApp } from 'vue'
import { reportFault } from '~/app/frame/appFaults'
import FloatingCall from './FloatingCall.vue'

let isFloating = false

/** Shows the minimised call above all pages, until it is over or back on its page. */
export const float = () => {
  if (isFloating) return
  isFloating = true
  const place = document.createElement('div')
  const end = () => {
    isFloating = false
    app.unmount()
    place.remove()
  }
  const app = createApp(FloatingCall, { onEnd: end })
  app.config.errorHandler = reportFault
  document.getElementById('app')!.append(place)
  app.mount(place)
}
