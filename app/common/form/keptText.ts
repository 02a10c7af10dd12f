import { ref, watch } from 'vue'
import { usePage } from '~/app/frame/pages'
import { drafts } from './drafts'

interface Typed {
  text: string
}
/** What is typed beside the buttons of a page without a form: it waits as a form does, until it is sent. */
export const useKeptText = (before = '', about?: object) => {
  const left = (): Typed | undefined => (text.value === before ? undefined : { text: text.value })
  const draft = drafts<Typed, Typed>(usePage(), left, { about })
  const earlier = draft.takeUp()
  const text = ref((draft.here ?? earlier)?.text ?? before)
  watch(text, now => draft.write({ text: now }))
  return { text, drop: draft.drop }
}
