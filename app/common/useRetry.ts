import { ref } from 'vue'

/** Reads at once; what didn't arrive can be asked for again, see `Retry`. */
export const useRetry = (read: () => Promise<unknown>) => {
  const failed = ref(false)
  const again = async () => {
    failed.value = await read().then(
      () => false,
      () => true,
    )
  }
  void again()
  return { failed, again }
}
