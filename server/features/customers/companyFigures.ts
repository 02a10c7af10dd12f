import { dataCenterApi } from '~/model/api'
import { dataCenterBodies } from '~/model/bodies/customers'
import type { OrganizationId, UserId } from '~/model/records/ids'
import type { FeatureContext } from '../../core/featureContext'
import { codes, refuse } from '../../core/refusal'
import { superAdmin } from '../../core/people/staff'
import { performanceFigures, salesFigures, salesReports } from '../reports'

const overseers = ['ROLE_ORGANIZATION_MANAGER', 'ROLE_GENERAL_MANAGER', superAdmin]

/** Figures of companies, for those who manage them. */
export const serveCompanyFigures = ({ office, serve }: Pick<FeatureContext, 'office' | 'serve'>) => {
  const { staff } = office

  const managed = (userId: UserId) =>
    staff.organizations.find().filter(({ id }) => staff.rolesOf(userId, id).some(role => overseers.includes(role)))
  const asked = (
    userId: UserId,
    { organizationId, startTime, endTime }: { organizationId?: OrganizationId; startTime?: string; endTime?: string },
  ) => {
    const own = managed(userId).map(({ id }) => id)
    const wanted = organizationId ? own.filter(id => id === organizationId) : own
    if (!wanted.length) refuse('权限不足', codes.noRight)
    if (!startTime || !endTime) return refuse('请选择日期')
    return { organizationIds: wanted, from: startTime, to: endTime }
  }

  serve(dataCenterApi, dataCenterBodies, {
    queryorganize: ({ user }) => managed(user.id).map(({ id, name }) => ({ id, name })),
    queryreport: ({ user, query }) => office.inReadThread(salesFigures, asked(user.id, query), user.id),
    querysold: ({ user, query }) => salesReports(office, asked(user.id, query), query),
    queryperform: async ({ user, query }) => ({
      performDetails: await office.inReadThread(performanceFigures, asked(user.id, query), user.id),
    }),
  })
}
