/*
 * Mounts a component as a Vue app of its own inside the element `app` and tears it down when it
 * emits `end`; `shown` keeps the same component from standing there twice.
 */
import { type Component, createApp } from 'vue'
import { reportFault } from './appFaults'

const shown = new Set<Component>()

/** Above all pages, each thing once, until it emits `end`. */
export const showAbovePages = (content: Component) => {
  if (shown.has(content)) return
  shown.add(content)
  const place = document.createElement('div')
  const end = () => {
    // From here on the same component may be shown anew.
    shown.delete(content)
    app.unmount()
    place.remove()
  }
  const app = createApp(content, { onEnd: end })
  app.config.errorHandler = reportFault
  document.getElementById('app')!.append(place)
  app.mount(place)
}
