import { type Component, defineAsyncComponent, h, shallowRef } from 'vue'
import { fetchCode } from '~/app/frame/build'
import Retry from './Retry.vue'

/** A part of a page that comes when it is first shown; when the network failed it can be asked for again. */
export const lazily = <Part extends Component>(load: () => Promise<Part | { default: Part }>) => {
  const retry = shallowRef<() => void>()
  const again = () => {
    retry.value!()
    retry.value = undefined
  }
  return defineAsyncComponent({
    loader: () => fetchCode(load as () => Promise<Part>),
    loadingComponent: () => retry.value && h(Retry, { onAgain: again }),
    delay: 0,
    onError: (_, ask) => void (retry.value = ask),
  })
}
