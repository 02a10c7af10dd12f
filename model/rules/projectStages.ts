/** Stages of a project, and the rows of its money plan that follow them. */

/** Of a stage of the progress, and of a row of the finance baseline. */
export const stageStates = ['未开始', '进行中', '已完成']
export const finished = stageStates.indexOf('已完成')

/** Finished neighbours stand as they are: a change that waited meanwhile may have moved one across the other. */
export const areDone = (...rows: ({ status?: unknown } | undefined)[]) =>
  rows.every(row => Number(row?.status) === finished)

export interface StageOf {
  id: number
  name: string
  orderNumber: number
}
/** What a row of the money plan is called: its stage, or the first and the last of them. */
export const stageLabel = (stages: StageOf[]) =>
  stages
    .toSorted((one, other) => one.orderNumber - other.orderNumber)
    .slice(0, 2)
    .map(({ name }) => name)
    .join('-')
type Stages = { stages: { id: number }[] }
const placesAmong = (today: { id?: unknown }[]) => {
  const places = new Map(today.map(({ id }, at) => [Number(id), at]))
  return ({ stages }: Stages) => stages.flatMap(({ id }) => places.get(Number(id)) ?? [])
}
/** Do two rows pay for the same stage? A span may begin where the last one ended. */
export const payTwice = (one: Stages, other: Stages, today: { id?: unknown }[]) => {
  const [first, second] = [one, other].map(placesAmong(today))
  if (!first.length || !second.length) return one.stages.some(({ id }) => other.stages.some(stage => stage.id === id))
  const [from, to] = [
    Math.max(Math.min(...first), Math.min(...second)),
    Math.min(Math.max(...first), Math.max(...second)),
  ]
  return from < to || (from === to && (one.stages.length === 1 || other.stages.length === 1))
}
/** Rows follow today's stages, and those of stages that are gone don't count: a span may begin where the last one ended, a single stage stands once. */
export const areStagesInOrder = (rows: (Stages & { status?: unknown })[], today: { id?: unknown }[]) => {
  const placesOf = placesAmong(today)
  const planned = rows
    .map(row => ({ status: row.status, at: placesOf(row), isSingle: row.stages.length === 1 }))
    .filter(({ at }) => at.length)
  return planned.every((row, at) => {
    const next = planned[at + 1]
    if (!next || areDone(row, next)) return true
    const [last, first] = [Math.max(...row.at), Math.min(...next.at)]
    return row.isSingle && next.isSingle ? first > last : first >= last
  })
}
