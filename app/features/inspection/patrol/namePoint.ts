import type { Id } from '~/model/api/service'
import type { TaskPoint } from '~/model/records/inspection'
import { usePage } from '~/app/frame/pages'
import { keptPoint } from './offlineTasks'

/** Labels hang side by side: whoever has scanned one reads in the bar which it was. */
export const namePoint = ({ code, pointName }: TaskPoint, taskId: Id) => {
  usePage().bar.note = pointName ?? keptPoint(taskId, code)?.pointName
}
