import type { Taken } from './files'

/** A film or a document that courses are made of. */
export interface CourseResource {
  id: number
  name: string
  /** 1 film, 2 document */
  type: number
  description: string
  /** The cover. */
  picture: Taken[]
  resource: Taken[]
  partyBuildingType: number
}

export interface Course {
  id: number
  name: string
  picture: Taken[]
  highlights: string
  /** 1: published, and never changed again. */
  isRelease: number
  partyBuildingType: number
  chapterCount: number
  videoCount: number
  textCount: number
}

/** One resource at its place in a course. */
export interface CourseSectionLink {
  sectionId: number
  chapterIndex: number
  sectionIndex: number
  resourceId: number
  chapterName: string
  sectionName: string
  createdTime: string
}

/** As learners read a course. */
export interface Chapter {
  id: number
  title: string
  sections: Section[]
}
export interface Section {
  id: number
  title: string
  resource: Pick<CourseResource, 'name' | 'type' | 'resource'>
}

export interface Training {
  id: number
  name: string
  /** 0 not begun, 1 under way, 2 over */
  status: number
  startTime: string
  endTime: string
  sectionCount: number
  userCount: number
  courseCount: number
  createdTime: string
}
export interface TrainingDetail {
  id: number
  name: string
  startTime: string
  endTime: string
  courses: { id: number; courseId: number; name: string }[]
  users: (TrainingUserStat['user'] & { memberId: number })[]
  /** What would go with it. */
  learned: { people: number; sections: number }
}
/** A course of one's training. */
export interface TrainingCourse {
  id: number
  name: string
  picture: Taken[]
  highlights: string
  totalSections: number
  learnedUserCount: number
}
export interface TrainingUserStat {
  user: { id: number; name: string; avatar: string; departmentName?: string; hasLeft: boolean }
  completedSections: number
  totalSections: number
  /** Whole per cent: 100 only when all is done. */
  completionRate: number
}
