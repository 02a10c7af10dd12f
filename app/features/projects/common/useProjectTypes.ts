import { ref, shallowRef } from 'vue'
import { pmProjectApi } from '~/model/api'
import type { ProjectEntry } from '~/model/records/projects'
import { refusalOf } from '~/app/common/errorCodes'
import { toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'

/** The kinds of projects that the office knows. */
export const useProjectTypes = () => {
  const types = shallowRef<ProjectEntry[]>()
  const failed = ref<boolean | string>(false)
  const read = async () => {
    // The request wrapper has told of a lost network.
    const reply = await pmProjectApi.getProjectList().catch(reportFault)
    if (reply?.code === 0) types.value = reply.data
    else if (reply) toast('项目类型查询失败，请稍后再试')
    failed.value = !types.value && refusalOf(reply)
  }
  void read()
  return { types, failed, read }
}
