/*
 * Declares the questionnaire addresses with the query, title and page of each. FormPlace carries
 * the kind and branch, FormQuery adds the form, and Queries assigns them to addresses. That one
 * interface both extends the shared Addresses and checks the exported table, so a changed query is
 * noticed on both sides.
 */
import type { Id } from '~/model/api/service'
import type { FormRecord, FormTemplate } from '~/model/records/forms'
import type { PagesOf } from '~/app/pages'
import type { Branch } from '../branch'

interface FormPlace {
  /** 1 to collect with, 2 those of courses. */
  formType?: number
  /**
   * Addresses typed as Branch call this same value type, so the query of one can't be handed
   * unchanged to the other.
   */
  partyBuildingType: number | string
}
/**
 * The pages that fill in, change or count a form get the whole template and needn't look it up by
 * id.
 */
interface FormQuery extends FormPlace {
  data: FormTemplate
}

/**
 * useForms reads its query by the putForm address, so a change to that entry also changes the
 * types that useForms sees.
 */
interface Queries {
  '/subpkg1/pages/Partybuilding/partyCommittee/index': Branch
  '/subpkg1/pages/Partybuilding/courseStudy/linkCourses': Branch & { name?: string }
  '/subpkg1/pages/Partybuilding/partyCommittee/addForm': FormPlace
  '/subpkg1/pages/Partybuilding/partyCommittee/putForm': FormQuery
  '/subpkg1/pages/Partybuilding/partyCommittee/permissionManagement': { id: Id }
  '/subpkg1/pages/Partybuilding/partyCommittee/FillinForm': FormQuery
  '/subpkg1/pages/Partybuilding/partyCommittee/statisticsDetail': FormQuery
  '/subpkg1/pages/Partybuilding/partyCommittee/formRecordList': FormQuery & { userId?: number; name?: string }
  '/subpkg1/pages/Partybuilding/partyCommittee/formRecordDetail': { data: FormRecord }
}
/**
 * Merges with the interface declared elsewhere; an address given there with another type would be
 * a compile error.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * An entry is a title, an import function and, for FillinForm, an extra object that names its
 * button. The keys must match Queries letter for letter, including the odd capitals.
 */
export default {
  '/subpkg1/pages/Partybuilding/partyCommittee/index': ['党费收缴', () => import('./PartyDuesPage.vue')],
  '/subpkg1/pages/Partybuilding/courseStudy/linkCourses': ['链接课程', () => import('./CourseQuestionnairesPage.vue')],
  '/subpkg1/pages/Partybuilding/partyCommittee/addForm': ['表单创建', () => import('./NewQuestionnairePage.vue')],
  '/subpkg1/pages/Partybuilding/partyCommittee/putForm': ['表单修改', () => import('./ChangeQuestionnairePage.vue')],
  '/subpkg1/pages/Partybuilding/partyCommittee/permissionManagement': [
    '表单人员',
    () => import('./WhoFillsInPage.vue'),
  ],
  '/subpkg1/pages/Partybuilding/partyCommittee/FillinForm': [
    '表单填写',
    () => import('./FillPage.vue'),
    { button: 'records' },
  ],
  '/subpkg1/pages/Partybuilding/partyCommittee/statisticsDetail': ['表单统计', () => import('./WhoFilledInPage.vue')],
  '/subpkg1/pages/Partybuilding/partyCommittee/formRecordList': [
    '表单填写记录',
    () => import('./FilledInListPage.vue'),
  ],
  '/subpkg1/pages/Partybuilding/partyCommittee/formRecordDetail': ['表单详情', () => import('./FilledInPage.vue')],
} satisfies PagesOf<Queries>
