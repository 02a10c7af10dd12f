import {
  type BaseTransitionProps,
  defineComponent,
  getCurrentInstance,
  getTransitionRawChildren,
  h,
  resolveTransitionHooks,
  setTransitionHooks,
  useTransitionState,
} from 'vue'
import { motion } from './pages'

const aside = { transform: 'translateX(100%)' }

const move = (page: HTMLElement, steps: Keyframe[], done: () => void) => {
  if (motion.name === 'still') return done()
  page.dataset.moves = ''
  const slide = page.animate(steps, {
    duration: matchMedia('(prefers-reduced-motion: reduce)').matches ? 1 : 260,
    easing: 'cubic-bezier(0.32, 0.72, 0, 1)',
    // The browser may draw once more before the page is gone.
    fill: steps.at(-1) === aside ? 'forwards' : 'none',
  })
  slide.onfinish = () => {
    delete page.dataset.moves
    done()
  }
}
const slides: BaseTransitionProps<HTMLElement> = {
  onEnter: (page, done) => move(page, [aside, { transform: 'none' }], done),
  /** From where it is: it may still be coming. */
  onLeave: (page, done) => move(page, [aside], done),
}

/** Vue's own group would measure all pages each time one comes or goes, to move those that make room. */
export default defineComponent({
  setup(_, { slots }) {
    const state = useTransitionState()
    const own = getCurrentInstance()!
    return () => {
      const pages = getTransitionRawChildren(slots.default!())
      for (const page of pages) setTransitionHooks(page, resolveTransitionHooks(page, slides, state, own))
      return h('main', pages)
    }
  },
})
