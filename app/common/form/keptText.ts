import { type Ref, ref, watch } from 'vue'
import { usePage } from '~/app/frame/pages'
import { drafts } from './drafts'

interface Typed {
  text: string
}
/** What is typed beside the buttons of a page without a form: it waits as a form does, until it is sent. */
export const useKeptText = (before = '', about?: object) => {
  const draft = drafts<Typed>(usePage(), () => (text.value === before ? undefined : { text: text.value }), { about })
  const text: Ref<string> = ref(draft.takeUp()?.text ?? before)
  watch(text, draft.changed)
  return { text, drop: draft.drop }
}
