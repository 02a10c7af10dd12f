import type { TrainingUserStat } from '~/model/records/learning'
import { large } from '../../core/apart'
import { sheetOf } from '../../core/sheets'
import { openStaff } from '../../core/staff'
import { openCourses } from './courses'

/** A line for each member of a training, two of one name on two lines. */
export const trainingSheet = large('training sheet', (store, id: number) => {
  const staff = openStaff(store)
  const { trainings, progressOf } = openCourses(store, staff)
  const training = trainings.get(id)!
  const departmentOf = ({ user }: TrainingUserStat) => {
    const place = staff.membership(user.id, training.organizationId)
    return place ? (staff.departments.get(place.departmentId)?.name ?? '') : '已离职'
  }
  return sheetOf(
    '学习进度',
    [
      { header: '姓名', value: ({ user }) => user.name },
      { header: '部门', width: 16, value: departmentOf },
      { header: '完成小节课程', value: ({ completedSections }) => completedSections },
      { header: '未完成小节课程', width: 16, value: ({ totalSections, completedSections }) => totalSections - completedSections },
      { header: '完成率', value: ({ completionRate }) => `${completionRate}%` },
    ],
    progressOf(training),
  )
})
