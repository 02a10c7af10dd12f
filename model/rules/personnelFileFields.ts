/*
 * Describes what an employee's file asks, as data: sections with their entries, titles and request
 * names, and the single fields of person and post. Small builders fill in what such fields share.
 * An option's code is mostly its place in a list, so order carries meaning here. `sectionRefusal`
 * runs the values of an entry through `refusalOf` first and compares its two days afterwards. The
 * lists are shared by whoever imports them, so copy them before changing anything.
 */
import { getFormattedDate } from './dates'
import { type Field, type Option, refusalOf, type Values } from './formFields'

/**
 * The code is the place in the list: `options(['女', '男'])` gives 女 the code 0 and 男 the code 1. A
 * name put in anywhere but at the end changes the codes behind it.
 */
const options = (names: string[]): Option[] => names.map((name, code) => ({ code, name }))
export const employeeTypes = ['-', '全职', '实习', '其他']
/**
 * Places in `employeeTypes`, whose '-' takes 0; they must move along if that list does.
 */
export const [fullTime, intern] = [1, 2]
export const employeeStatuses = ['试用', '正式']
/**
 * Places in `employeeStatuses`, so 0 is 试用 and 1 is 正式.
 */
export const [onTrial, permanent] = [0, 1]

/** How much leave somebody has, told apart from what it was before. */
export const quotaState = ({
  isLimit,
  leaveUnit,
  duration,
}: {
  isLimit: number
  leaveUnit: number
  /**
   * Joining makes text of it: 5 and '5' give the same state, and null counts like undefined, as
   * nothing between the commas.
   */
  duration: unknown
}) => [isLimit, leaveUnit, duration].join()

/**
 * The refusal is made from the label, so 开户行 gives 开户行不能为空！, and each field built here has to be
 * filled in.
 */
const field = (key: string, label: string, kind: Field['kind'] = 'text', max = 100): Field => ({
  key,
  label,
  kind,
  max,
  need: `${label}不能为空！`,
})

export type SectionName = 'Idcard' | 'education' | 'work' | 'emergencyContact' | 'family'
export interface Section {
  title: string
  /** Said while there are no entries. */
  none: string
  /** Names of its requests: own list, add, change, delete. */
  calls: [own: string, add: string, put: string, del: string]
  /**
   * Their order matters beyond the form, since `sectionRefusal` goes through them from the end.
   */
  fields: Field[]
  /** The first day, and what is said when it isn't before the last. */
  order?: [from: string, to: string, text: string]
}

/** The lists of an employee's file: form, page and the office's check read them here. */
export const sections: Record<SectionName, Section> = {
  Idcard: {
    title: '银行卡信息',
    none: '暂无银行卡信息',
    calls: ['querybankcard', 'addbankcard', 'putbankcard', 'delbankcard'],
    fields: [field('openingBank', '开户行'), field('bankCardNumber', '银行卡号', 'text', 40)],
  },
  education: {
    title: '教育经历',
    none: '暂无教育经历',
    calls: ['queryeducational', 'addeducational', 'puteducational', 'deleducational'],
    fields: [
      field('educationalBackground', '学历'),
      field('graduationInstitution', '毕业院校'),
      field('enrollmentDate', '入学时间', 'day'),
      { ...field('graduationDate', '毕业时间', 'day'), near: 'enrollmentDate' },
      field('major', '专业'),
      field('degree', '学位'),
    ],
    order: ['enrollmentDate', 'graduationDate', '入学时间应小于毕业时间!'],
  },
  work: {
    title: '工作经历',
    none: '暂无工作经历',
    calls: ['querywork', 'addwork', 'putwork', 'delwork'],
    fields: [
      field('formerCompanyName', '前公司'),
      field('formerDepartmentName', '前公司部门'),
      field('formerCompanyPosition', '前公司职位'),
      field('startDate', '开始日期', 'day'),
      { ...field('endDate', '结束日期', 'day'), near: 'startDate' },
      field('jobDescription', '工作描述', 'lines', 1000),
    ],
    order: ['startDate', 'endDate', '开始时间应小于结束时间!'],
  },
  emergencyContact: {
    title: '紧急联系人',
    none: '暂无紧急联系人',
    calls: ['queryemergency', 'addemergency', 'putemergency', 'delemergency'],
    fields: [
      field('contactName', '紧急联系人姓名'),
      field('contactRelationship', '紧急联系人关系'),
      field('contactMobile', '紧急联系人手机', 'phone'),
      field('contactAddress', '紧急联系人住址', 'lines', 200),
    ],
  },
  family: {
    title: '家庭成员',
    none: '暂无家庭成员信息',
    calls: ['queryfamily', 'addfamily', 'putfamily', 'delfamily'],
    fields: [
      field('memberName', '家人姓名'),
      field('memberRelationships', '家人关系'),
      field('memberMobile', '家人手机', 'phone'),
      field('memberAddress', '家人住址', 'lines', 200),
    ],
  },
}
/** Of several empty fields the last one is named. */
export const sectionRefusal = ({ fields, order }: Section, values: Values) => {
  // `toReversed` gives a new array; `reverse` would turn round the shared list of the section
  // itself.
  const missing = refusalOf(fields.toReversed(), values)
  // The days are compared only once the fields have passed, and sections without `order` end here.
  if (missing || !order) return missing
  const [from, to, text] = order
  // Compared as text, which fits days written with leading zeros: '2020-09-01' comes before
  // '2021-06-30'. Two equal days are refused as well.
  return String(values[from]) >= String(values[to]) ? { key: from, with: to, text } : undefined
}

/**
 * Here the name itself serves as the code, unlike in lists made by `options`, so the order may
 * change without changing what a code means.
 */
const nations =
  '汉族,蒙古族,回族,藏族,维吾尔族,苗族,彝族,壮族,布依族,朝鲜族,满族,侗族,瑶族,白族,土家族,哈尼族,哈萨克族,傣族,黎族,傈僳族,佤族,畲族,高山族,拉祜族,水族,东乡族,纳西族,景颇族,柯尔克孜族,土族,达斡尔族,仫佬族,羌族,布朗族,撒拉族,毛南族,仡佬族,锡伯族,阿昌族,普米族,塔吉克族,怒族,乌孜别克族,俄罗斯族,鄂温克族,德昂族,保安族,裕固族,京族,塔塔尔族,独龙族,鄂伦春族,赫哲族,门巴族,珞巴族,基诺族,其他,外国血统中国籍人士'.split(
    ',',
  )

/**
 * `more` is spread last and so wins over the defaults: 员工类型 becomes a choice that way.
 */
const still = (key: string, label: string, more: Partial<Field> = {}): Field => ({
  key,
  label,
  kind: 'text',
  still: true,
  ...more,
})
/**
 * Unlike `field` this sets no `need`, and a limit of 200 unless `more` brings another.
 */
const own = (key: string, label: string, kind: Field['kind'] = 'text', more: Partial<Field> = {}): Field => ({
  key,
  label,
  kind,
  max: 200,
  ...more,
})

/** Fields travel by their place in this list, counted from 1: those of the person first, then those of the post. */
export const personFields: Field[] = [
  own('gender', '性别', 'choice', { options: options(['女', '男']) }),
  own('birthday', '出生日期', 'day', { from: '1950-01-01', until: getFormattedDate }),
  still('age', '年龄'),
  own('nativePlace', '籍贯', 'region'),
  own('nation', '民族', 'choice', { options: nations.map(name => ({ code: name, name })) }),
  own('maritalStatus', '婚姻状况', 'choice', { options: options(['未婚', '已婚', '离异', '丧偶']) }),
  own('politicalLandscape', '政治面貌', 'choice', { options: options(['团员', '党员', '群众', '其他']) }),
  own('firstTimeWorking', '首次参加工作日期', 'day', { from: '1950-01-01', until: getFormattedDate }),
  still('socialSenioriry', '社会工龄', { unit: ' 年' }),
  own('warkAgeInterval', '工龄区间', 'choice', {
    options: options(['0.5年以下', '0.5-1年', '1-3年', '3-5年', '5-10年', '10年以上']),
  }),
  own('domicileLocationType', '户口类型', 'choice', {
    options: options(['本地城镇', '本地农村', '外地城镇(省内)', '外地农村(省内)', '外地城镇(省外)', '外地农村(省外)']),
  }),
  own('email', '邮箱'),
  own('currentResidence', '现居住地址', 'lines'),
  own('socialSecurityAccount', '社保账号'),
  own('providentFundAccount', '公积金账号'),
]
/**
 * `personFields` has 15 entries, so `code` travels as 16. A field put in earlier, in either list,
 * moves the places of those behind it.
 */
export const employmentFields: Field[] = [
  own('code', '工号'),
  own('enterpriseEmail', '企业邮箱'),
  still('type', '员工类型', { kind: 'choice', options: [1, 2, 3].map(code => ({ code, name: employeeTypes[code] })) }),
  still('status', '员工状态', { kind: 'choice', options: options(employeeStatuses) }),
  still('entryDate', '入职日期'),
  still('resignationDate', '离职日期'),
  still('departmentName', '部门'),
  still('directSuperiorName', '直属上级'),
  own('post', '职务'),
  own('position', '职位'),
  own('levels', '职级'),
  own('seatCode', '座位号'),
  own('telephone', '座机'),
]
