/*
 * Declares the entry pages of the branches and the course system, with their queries and titles.
 * Queries feeds the shared Addresses and checks the exported table.
 */
import type { PagesOf, Tool } from '~/app/pages'
import type { Branch } from './branch'

/**
 * The first address takes an optional numeric type beside the fields of Tool, while those typed as
 * Branch require theirs and also accept text.
 */
interface Queries {
  '/subpkg1/pages/Partybuilding/index': Tool & { type?: number }
  '/subpkg1/pages/Partybuilding/laborUnion/index': Branch
  '/subpkg1/pages/Partybuilding/disciplineInspection/index': Branch
  '/subpkg1/pages/Partybuilding/curriculumManagement/index': Branch
  '/subpkg1/pages/Partybuilding/curriculumSystem/index': Branch
  '/subpkg1/pages/Partybuilding/curriculumSystem/detail': { isput?: number }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * Three addresses share NothingYetPage and differ only in their titles, so a change to that page
 * shows in all three.
 */
export default {
  '/subpkg1/pages/Partybuilding/index': ['', () => import('./BranchPage.vue')],
  '/subpkg1/pages/Partybuilding/laborUnion/index': ['工会', () => import('./NothingYetPage.vue')],
  '/subpkg1/pages/Partybuilding/disciplineInspection/index': ['纪检', () => import('./NothingYetPage.vue')],
  '/subpkg1/pages/Partybuilding/curriculumManagement/index': ['课程管理', () => import('./NothingYetPage.vue')],
  '/subpkg1/pages/Partybuilding/curriculumSystem/index': ['课程体系', () => import('./samples/CourseSystemPage.vue')],
  '/subpkg1/pages/Partybuilding/curriculumSystem/detail': ['课程体系', () => import('./samples/CourseSystemForm.vue')],
} satisfies PagesOf<Queries>
