import { z } from 'zod'
import { keptPeople, many } from '~/model/records/wire'
import { getFormattedDate } from '~/model/rules/dates'
import type { Field, Values } from '~/model/rules/formFields'
import { isName, oneWord } from '~/model/rules/nameSearch'
import { employmentFields, personFields, type SectionName, sections } from '~/model/rules/personnelFileFields'
import { functions } from '~/model/rules/staffRoles'
import { schemaOf } from './fields'

const number = z.coerce.number<number | string>()
const id = number.int()
const name = z.string().trim().max(40).refine(isName, '请输入姓名')
/** As it stands on the card, however it was copied. */
const idNo = z.string().max(60).transform(oneWord)

/** One field at a time, and only those that the page offers. */
const oneOf = (fields: Field[]) =>
  z.looseObject({}).transform((given, context) => {
    const refuse = (message: string) => {
      context.addIssue({ code: 'custom', message })
      return z.NEVER
    }
    const [key, ...more] = Object.keys(given)
    const field = fields.find(field => field.key === key)
    if (more.length || !field || field.still) return refuse('该信息不支持修改')
    const { success, data } = schemaOf([field]).safeParse(given)
    const day = field.kind === 'day' && data?.[key]
    const isOff = day && (String(day) < String(field.from) || String(day) > getFormattedDate())
    return success && !isOff ? data : refuse(`${field.label}填写有误`)
  }) as unknown as z.ZodType<Values, Values>

/** A card, a school and the like of one's own file. */
const entry = (name: SectionName) => schemaOf(sections[name].fields)

/** What the requests of `userApi` take. */
export const userBodies = {
  addReal: z.object({
    name,
    idNo: idNo.refine(it => it.length === 18, '身份证号格式不正确'),
    ids: many(id, 2, { least: 2, need: '请上传身份证正反面照片', tooMany: '请上传身份证正反面照片' }),
    /** Where they want to join. */
    organizationId: id.optional(),
  }),
  addprojectuser: z.object({ name, idNo: idNo.refine(it => it.length <= 18, '身份证号格式不正确').optional() }),
  failIdcard: z.object({ id: number, reason: z.string().trim().min(1, '请输入驳回原因！').max(500) }),
  putImage: z.object({ avarter: z.string().max(3000).startsWith('/files/', '请重新上传图片') }),
  joindepartment: z.object({
    departmentId: id,
    userIds: many(id, 5000, { least: 1, need: '邀请成员不能为空！' }),
  }),
  setdepartmenthead: z.object({ departmentId: id, headUserId: id }),
  changeemployee: oneOf(personFields),
  changeIncumbency: oneOf(employmentFields),
  addbankcard: entry('Idcard'),
  putbankcard: entry('Idcard'),
  addeducational: entry('education'),
  puteducational: entry('education'),
  addwork: entry('work'),
  putwork: entry('work'),
  addemergency: entry('emergencyContact'),
  putemergency: entry('emergencyContact'),
  addfamily: entry('family'),
  putfamily: entry('family'),
}

/** Of `addressBookApi`. */
export const addressBookBodies = {
  addepartment: z.object({
    name: z.string().trim().min(1, '部门中文名称不能为空').max(50, '部门名称过长'),
    parentId: id.nullish(),
    organizationId: id.nullish(),
  }),
  getGone: z.object({ people: keptPeople }),
}

const organization = z.object({
  name: z.string().trim().min(1, '请输入组织机构名称').max(60),
  parentId: id.nullish(),
})
/** Of `organizationAdminApi`. */
export const organizationBodies = { addOrganization: organization, putOrganization: organization }

const code = z.string().refine(code => Object.hasOwn(functions, code), '职能不存在')
const most = 5000
/** Of `roleManagerApi`. */
export const roleBodies = {
  roleallocation: z.object({ code }),
  /** `seen` are the holders from whom the choice began. */
  addrole: z.object({
    code,
    userIds: many(id, most, { least: 1, need: '分配对象不能为空!', tooMany: `最多分配${most}人` }),
    seen: many(id, most).optional(),
  }),
}
