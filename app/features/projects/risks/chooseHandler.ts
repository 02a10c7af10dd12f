/*
 * Lets a page choose one project member and turns that choice into the part of a request that
 * names them. `pick` reads the members and sets `chosen`; `sent` reads it, so it needs a
 * successful pick or a `chosen` set beforehand.
 */
import { shallowRef } from 'vue'
import { pmRiskApi } from '~/model/api'
import type { Id } from '~/model/api/service'
import type { PmProjectMember } from '~/model/records/finance'
import { pickOne } from '~/app/common/form/pickValue'
import { optionsOf } from '~/app/common/people/person'
import { toast } from '~/app/frame/dialogs'
import { reportFault } from '~/app/frame/appFaults'
import { here } from '~/app/frame/whilePageShows'

/** Who is to deal with a risk: one of the project's people. */
export const useHandler = (projectId: () => Id | undefined) => {
  const chosen = shallowRef<PmProjectMember>()
  return {
    chosen,
    async pick() {
      const reply = await here(pmRiskApi.querymemberList(projectId()!)).catch(reportFault)
      if (!reply) return
      if (reply.code) return toast(reply.msg)
      const code = await pickOne(optionsOf(reply.data), chosen.value?.userId, { title: '问题处理人' })
      // Ids are compared as text, so 7 and '7' match; a code that fits nobody keeps the earlier
      // choice.
      chosen.value = reply.data.find(({ userId }) => String(userId) === String(code)) ?? chosen.value
    },
    /** As it travels. */
    sent: () => {
      const { userId, userName, userAvatar, userOrganizationId } = chosen.value!
      return {
        riskAssignUserDtos: [
          {
            assignUserName: userName,
            assignUserAvatar: userAvatar,
            assignUserId: userId,
            assignOrganizationId: userOrganizationId,
          },
        ],
      }
    },
  }
}
