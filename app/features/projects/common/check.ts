import { computed, ref, watch } from 'vue'
import type { Envelope, Id } from '~/model/api/service'
import type { PmProject } from '~/model/records/projects'
import type { Values } from '~/model/rules/fields'
import { toast } from '~/app/frame/messages'

type Answer = { isApplicationUser: boolean } & Record<string, boolean>

/** The project of a new record, kept among the form's values: only who answers for it files one, and only the first. */
export const useProjectCheck = (values: Values, ask: (id: Id) => Promise<Envelope<Answer>>, [flag, exists]: [flag: string, text: string], refusal = '您不是当前项目负责人无权操作') => {
  const project = computed({
    get: () => values.project as PmProject | undefined,
    set: chosen => void (values.project = chosen),
  })
  const isRefused = ref(false)
  let turn = 0
  watch(
    () => project.value?.id,
    async id => {
      const mine = ++turn
      isRefused.value = false
      if (!id) return
      const reply = await ask(id).catch(() => undefined)
      if (mine !== turn) return
      // Without an answer the form stays usable: the office refuses what can't be.
      if (reply?.code !== 0) return
      const { isApplicationUser, [flag]: isThere } = reply.data
      isRefused.value = !isApplicationUser || isThere
      if (isRefused.value) toast(isApplicationUser ? exists : refusal)
    },
    { immediate: true },
  )
  return { project, isRefused }
}
