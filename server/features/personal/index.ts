import { personnelApi, userApi } from '~/model/api'
import { userBodies } from '~/model/bodies/people'
import type { Firm } from '~/model/records/firm'
import { versionCode, versionName } from '~/model/version'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import { hearFaults } from './appFaults'

export default (context: FeatureContext) => {
  const { app, office, serve } = context
  const { accounts, departments, membership } = office.staff

  serve(personnelApi, {
    queryperson({ user, organizationId }) {
      const place = organizationId ? membership(user.id, organizationId) : undefined
      const { id, name, avatar, mobile, isRealName, idNo, imId } = user
      return {
        id,
        userId: id,
        name,
        avatar,
        mobile,
        isRealName,
        idNo,
        imId,
        departmentId: place?.departmentId ?? null,
        departmentName: departments.get(place?.departmentId)?.name ?? '',
        position: place?.position ?? '',
        employeeType: place?.employeeType,
        employeeStatus: place?.status,
      }
    },
  })

  serve(userApi, userBodies, {
    putImage: ({ body, user }) => {
      const picture = office.files.attachments.first({ key: body.avarter.split('/')[2] })
      if (picture?.userId !== user.id || picture.secret || !picture.contentType.startsWith('image/'))
        return refuse('请重新上传图片')
      accounts.change(user.id, { avatar: office.files.address(picture) })
      office.staff.renamed(user.id)
      return done('修改成功')
    },
  })

  hearFaults(context)

  // Read before the login, in the agreement that everybody accepts.
  app.get('/firm.json', (): Firm => {
    const { demo, firm = {} } = office.settings
    const company = office.staff.organizations.first({})?.name ?? ''
    return {
      name: firm.name || company,
      group: firm.group || company,
      mail: firm.mail || (demo ? 'privacy@example.com' : ''),
      phone: firm.phone || (demo ? '400-000-0000' : ''),
    }
  })

  // A newer app is the one that this server hands out.
  app.get('/api/v1/common/version/publish', () => ({
    code: 0,
    msg: '',
    data: {
      description: '',
      editionUrl: '/',
      editionForce: 0,
      packageType: 1,
      editionIssue: 1,
      editionNumber: versionCode,
      editionName: versionName,
      editionSilence: 0,
      isRollback: 0,
    },
  }))
}
