/*
 * Declares the addresses of the form pages, the query of each and the component that it loads. The
 * query types build on one another: FormPlace tells which kind of form and which branch, and
 * FormQuery adds the form itself. The same Queries are merged into the shared Addresses and
 * checked against the exported table.
 */
import type { Id } from '~/model/api/service'
import type { FormRecord, FormTemplate } from '~/model/records/forms'
import type { PagesOf } from '~/app/pages'
import type { Branch } from '../place'

interface FormPlace {
  /** 1 to collect with, 2 those of courses. */
  formType?: number
  /**
   * Required, unlike formType, which useForms takes as 1 when it is absent.
   */
  partyBuildingType: number | string
}
/**
 * For pages about an existing form: the whole template travels in the query, not just its id.
 */
interface FormQuery extends FormPlace {
  data: FormTemplate
}

/**
 * addForm takes no template, since it starts without one, whereas putForm requires it. A list of
 * records can be narrowed by the optional userId and name.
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
 * The imports make this a module, so the declaration adds to the existing interface and doesn't
 * replace the frame's module.
 */
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * Each value is a bare import function without a title; the component is loaded when the function
 * is called.
 */
export default {
  '/subpkg1/pages/Partybuilding/partyCommittee/index': () => import('./FormsPage.vue'),
  '/subpkg1/pages/Partybuilding/courseStudy/linkCourses': () => import('./CourseFormsPage.vue'),
  '/subpkg1/pages/Partybuilding/partyCommittee/addForm': () => import('./DesignPage.vue'),
  '/subpkg1/pages/Partybuilding/partyCommittee/putForm': () => import('./ChangePage.vue'),
  '/subpkg1/pages/Partybuilding/partyCommittee/permissionManagement': () => import('./FillersPage.vue'),
  '/subpkg1/pages/Partybuilding/partyCommittee/FillinForm': () => import('./FillPage.vue'),
  '/subpkg1/pages/Partybuilding/partyCommittee/statisticsDetail': () => import('./StatisticsPage.vue'),
  '/subpkg1/pages/Partybuilding/partyCommittee/formRecordList': () => import('./RecordsPage.vue'),
  '/subpkg1/pages/Partybuilding/partyCommittee/formRecordDetail': () => import('./RecordPage.vue'),
} satisfies PagesOf<Queries>
