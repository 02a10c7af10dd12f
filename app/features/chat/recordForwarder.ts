import type { InjectionKey, Ref } from 'vue'

/** Who has sent the chat record that is open: whose words and names stand in it, also in records within it, only they say. */
export const forwarderKey: InjectionKey<Ref<string>> = Symbol('forwarder')
