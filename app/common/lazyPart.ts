import { type Component, defineAsyncComponent, h, shallowRef } from 'vue'
import { fetchCode } from '~/app/frame/appVersion'
import { reportFault } from '~/app/frame/appFaults'
import Retry from './Retry.vue'

/** A part of a page that comes when it is first shown; when the network failed it can be asked for again. `meanwhile` stands in its place. */
export const lazyPart = <Part extends Component>(
  load: () => Promise<Part | { default: Part }>,
  meanwhile?: Component,
) => {
  const retry = shallowRef<() => void>()
  const again = () => {
    retry.value!()
    retry.value = undefined
  }
  return defineAsyncComponent({
    loader: () => fetchCode(load as () => Promise<Part>),
    loadingComponent: () => (retry.value ? h(Retry, { onAgain: again }) : meanwhile && h(meanwhile)),
    delay: 0,
    onError(error, ask) {
      reportFault(error)
      retry.value = ask
    },
  })
}
