import { largeRead } from '../../core/jobs/readThread'
import { sheetOf } from '../../core/requests/spreadsheets'
import { openStaff } from '../../core/people/staff'
import { openCourses } from './storedCourses'

/** A line for each member of a training, two of one name on two lines. */
export const trainingSheet = largeRead('training sheet', (store, id: number) => {
  const { trainings, progressOf } = openCourses(store, openStaff(store))
  return sheetOf(
    '学习进度',
    [
      { header: '姓名', value: ({ user }) => user.name },
      {
        header: '部门',
        width: 16,
        value: ({ user }) => [user.departmentName, user.hasLeft && '已离职'].filter(Boolean).join(' · '),
      },
      { header: '完成小节课程', value: ({ completedSections }) => completedSections },
      {
        header: '未完成小节课程',
        width: 16,
        value: ({ totalSections, completedSections }) => totalSections - completedSections,
      },
      { header: '完成率', format: '0%', value: ({ completionRate }) => completionRate / 100 },
    ],
    progressOf(trainings.get(id)!),
  )
})
