import { personnelApi, userApi } from '~/model/api'
import { userBodies } from '~/model/bodies/people'
import type { UserId } from '~/model/records/ids'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'

/** Who somebody is at work, and their picture. */
export const serveOwnProfile = ({ office, serve }: FeatureContext) => {
  const { accounts, departments, membership, organizations, worksHere } = office.staff
  /** Whoever looks in before their first day is told of it, rather than to bring an ID card and ask to join. */
  const joinsOf = (userId: UserId) =>
    organizations
      .find()
      .flatMap(({ id, name }) =>
        office.staff.coming(id).flatMap(it => (it.userId === userId ? `您将于${it.date}加入${name}` : [])),
      )
      .sort()[0]

  serve(personnelApi, {
    queryperson: {
      anybody: true,
      run({ user, organizationId }) {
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
          joins: worksHere(user.id) ? undefined : joinsOf(user.id),
        }
      },
    },
  })

  serve(userApi, userBodies, {
    putImage: {
      anybody: true,
      run: ({ body, user }) => {
        const picture = office.files.attachments.first({ key: body.avarter.split('/')[2] })
        if (picture?.userId !== user.id || picture.secret || !picture.contentType.startsWith('image/'))
          return refuse('请重新上传图片')
        accounts.change(user.id, { avatar: office.files.address(picture) })
        office.staff.renamed(user.id)
        return done('修改成功')
      },
    },
  })
}
