import { ref } from 'vue'

/** The browser keeps them: they show where there is no network later. */
export const fetchPictures = (addresses: string[]) => {
  for (const address of addresses) new Image().src = address
}

/** Counts how often the network has come back: pictures that couldn't load try again. */
export const returns = ref(0)
globalThis.addEventListener?.('online', () => returns.value++)
