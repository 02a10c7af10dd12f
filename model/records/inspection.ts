import type { Patrol } from '../rules/patrolRounds'
import type { Taken } from './files'

export interface PatrolPerson {
  userId: number
  memberId: number
  name: string
  avatar: string
  mobile: string
}

/** A place that patrolmen must visit. */
export interface InspectionPoint {
  id: number
  /** With `id`, what its printed label holds. */
  code: string
  name: string
  location: string
  /** Metres, or "". */
  distance: number | string
  pointType: string
  checkItems: string
  /** JSON text of the pictures. */
  picture: string
  createdTime: string
}

export interface InspectionRoute {
  id: number
  name: string
  /** Minutes, or "". */
  duration: number | string
  description: string
  points: InspectionPoint[]
  createdTime: string
}

export interface InspectionTask {
  id: number
  name: string
  routeId: number
  route: { name: string; duration: number | string }
  frequency: number
  timeInterval: number
  timeUnit: number
  method: number
  checkType: number
  startDate: string
  endDate: string
  startTime: string
  endTime: string
  patrolman: PatrolPerson[]
  createdTime: string
  /** See `taskStates`. */
  status?: number
  count?: number
}

export interface CheckItem {
  name: string
  /** "" until it is answered. */
  value?: boolean | ''
}

/** A point as patrolmen see it in their run. */
export interface TaskPoint {
  id: number
  /** Not with points of reported runs. */
  code?: string
  pointName: string
  /** 0 正常, 1 异常 */
  status: number
  check: boolean
  name: string
  time: string
  /** When the check-in arrived, if it had waited for a network. */
  arrivedTime?: string
  /** Of its oldest open fault. */
  faultTime?: string
  /** One of those who repair it. */
  inGroup?: boolean
  faultUser?: { name: string }
  /** So that the form opens without a network. */
  checkItems?: CheckItem[]
}
/** What a phone needs to know of a patrol to go on without a network; moments in ms. */
export type PatrolState = Omit<Patrol, 'plan'> & Partial<Pick<Patrol, 'plan'>>
export interface TaskPoints {
  records: TaskPoint[]
  /** On the route by now, not on this walk: the next one may begin without a network. */
  next?: TaskPoint[]
  /** Why a check-in would be refused now, or that this walk is an earlier one. */
  hint?: string
  patrol?: PatrolState
}

/** A reported run. */
export interface InspectionLog {
  id: number
  taskId: number
  name: string
  task: { name: string }
  route: { name: string }
  count: number
  createUser: { name: string }
  copyUsers: { name: string }[]
  status: number
  createdTime: string
}

/** One check-in. */
export interface PointLog {
  id: number
  pointName: string
  creatorName: string
  /** 1: the first one ever. */
  index: number
  createdTime: string
  /** If it had waited for a network. */
  arrivedTime?: string
  description: string
  picture: Taken[]
  inspectDatetime: string
  /** JSON text of `CheckItem[]` */
  checkCategory: string
  user: { name: string; mobile: string }
}

export interface InspectionFault {
  id: number
  taskId: number
  task: { name: string }
  point: { name: string; location: string }
  createUser: { name: string }
  createdTime: string
  arrivedTime?: string
  description: string
  picture: Taken[]
  repairmen: PatrolPerson[]
  /** The first of them. */
  user: { name: string; mobile: string }
  /** JSON text of `CheckItem[]` */
  checkCategory: string
}

export interface InspectionRepair {
  id: number
  task: { name: string }
  point: { name: string }
  repairTime: string
  description: string
  picture: Taken[]
  repairName: string
  repairPhone: string
  status: number
  createdTime: string
}

export interface PointLogDetail {
  task: { name: string }
  route: { name: string }
  log?: PointLog
  fault?: InspectionFault
  repair?: InspectionRepair
}
