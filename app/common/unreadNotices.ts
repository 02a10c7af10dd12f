import { ref } from 'vue'

const none = { count: 0, open: 0, newest: '' }
/** How many are unread; how many are open, which is what their categories add up to; and what the newest says. */
export const unreadNotices = ref(none)
/** How many of them concern the user themselves: on every page the first tab counts these, too. */
export const waitsHere = ref(0)
/** The same of their other companies shows on the way there. */
export const waitsElsewhere = ref(0)

/** Whoever uses the phone next reads nothing of them while theirs are on the way. */
export const forgetNotices = () => {
  unreadNotices.value = none
  waitsHere.value = waitsElsewhere.value = 0
}
