import { computed, ref, watch } from 'vue'
import type { Envelope, Id } from '~/model/api/service'
import type { PmProject, ProjectEntry } from '~/model/records/projects'
import type { Check, Values } from '~/model/rules/formFields'
import { ask as question, toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'

/** Said with one button, where the rest of the form can't help. */
export const say = (content: string) => question({ content, cancel: '' })

const chosenIn =
  <Chosen>(key: string) =>
  (values: Values) =>
    computed({
      get: () => values[key] as Chosen | undefined,
      set: chosen => void (values[key] = chosen),
    })
/** The project of a new record is kept among its form's values. */
export const projectIn = chosenIn<PmProject>('project')
/** Chosen before a project is. */
export const typeIn = chosenIn<ProjectEntry>('projectType')

/** A new record belongs to a project. */
export const needsProject =
  (text = '请选择所属项目！'): Check =>
  ({ project }) =>
    project ? undefined : { key: 'project', text }
/** Not to this one: it was said when it was chosen. */
export const wrongProject = { key: 'project', text: '请选择正确的项目！' }

type Answer = { isApplicationUser: boolean } & Record<string, boolean>

/** Only who answers for a project files its record, and only the first. */
export const useProjectCheck = (
  values: Values,
  ask: (id: Id) => Promise<Envelope<Answer>>,
  [flag, exists]: [flag: string, text: string],
  refusal = '您不是当前项目负责人无权操作',
  tell: (text: string) => unknown = toast,
) => {
  const project = projectIn(values)
  const isRefused = ref(false)
  let turn = 0
  watch(
    () => project.value?.id,
    async id => {
      const mine = ++turn
      // What was said of the last one holds until another is chosen.
      if (!id) return
      isRefused.value = false
      const reply = await ask(id).catch(reportFault)
      if (mine !== turn) return
      // Without an answer the form stays usable: the office refuses what can't be.
      if (reply?.code !== 0) return
      const { isApplicationUser, [flag]: isThere } = reply.data
      isRefused.value = !isApplicationUser || isThere
      if (!isRefused.value) return
      // Chosen once more it is asked about once more: what it lacks may have been approved by then.
      project.value = undefined
      void tell(isApplicationUser ? exists : refusal)
    },
    { immediate: true },
  )
  return { project, isRefused }
}

/** The project of something that all its people may file; others choose anew. */
export const useMembersProject = (values: Values, ask: (id: Id) => Promise<Envelope<boolean>>) => {
  const project = projectIn(values)
  watch(
    () => project.value?.id,
    async id => {
      if (!id) return
      const reply = await ask(id).catch(reportFault)
      if (project.value?.id !== id || !reply || reply.data) return
      project.value = undefined
      if (reply.code) toast(reply.msg)
      else await say('您并非该项目的成员，请重新选择项目！')
    },
    { immediate: true },
  )
  return project
}
