import { pmProjectApi } from '~/model/api'
import type { Query } from '~/model/api/service'
import type { PmProject } from '~/model/records/projects'
import { usePagedList } from '~/app/common/lists/pagedList'

/** Projects to choose from, page by page: an office may have thousands. */
export const useProjects = (query: () => Query) =>
  usePagedList<PmProject>(
    async page => {
      const reply = await pmProjectApi.getProjectListAll({ ...query(), ...page })
      return reply.code ? { ...reply, msg: '项目列表查询失败，请稍后再试' } : reply
    },
    { size: 20 },
  )
