import { z } from 'zod'
import { many } from '~/model/records/wire'

const number = z.coerce.number<number | string>()
const id = number.int()
const name = z.string().trim().min(1, '请输入姓名').max(40)

/** What the requests of `userApi` take. */
export const userBodies = {
  addReal: z.object({
    name,
    idNo: z.string().length(18, '身份证号格式不正确'),
    ids: many(id, 2, { least: 2, need: '请上传身份证正反面照片', tooMany: '请上传身份证正反面照片' }),
  }),
  addprojectuser: z.object({ name, idNo: z.string().trim().max(18).optional() }),
  failIdcard: z.object({ id: number, reason: z.string().trim().min(1, '请输入驳回原因！').max(500) }),
  putImage: z.object({ avarter: z.string().max(3000).startsWith('/files/', '请重新上传图片') }),
  joindepartment: z.object({
    departmentId: id,
    userIds: many(id, 5000, { least: 1, need: '邀请成员不能为空！' }),
  }),
  setdepartmenthead: z.object({ departmentId: id, headUserId: id }),
}

/** Of `addressBookApi`. */
export const addressBookBodies = {
  addepartment: z.object({
    name: z.string().trim().min(1, '部门中文名称不能为空').max(50, '部门名称过长'),
    parentId: id.nullish(),
    organizationId: id.nullish(),
  }),
}

const organization = z.object({
  name: z.string().trim().min(1, '请输入组织机构名称').max(60),
  parentId: id.nullish(),
})
/** Of `organizationAdminApi`. */
export const organizationBodies = { addOrganization: organization, putOrganization: organization }
