export const pointTypes = [
  { code: 'THEATER', name: '剧场' },
  { code: 'SPRAY_ROOM', name: '喷淋室' },
  { code: 'GARAGE', name: '车库' },
  { code: 'FLOOR2', name: '剧院二楼' },
  { code: 'AROUND', name: '剧院周边' },
  { code: 'PUMP_ROOM', name: '水泵房' },
  { code: 'TENANT', name: '租户' },
]
/** Metres. */
export const distances = Array.from({ length: 10 }, (_, at) => (at + 1) * 100)

/** `timeUnit`, as these say it. */
export const units = { minute: 1, hour: 2, day: 3, month: 4, year: 5 } as const
export const timeUnits = ['分钟', '小时', '天', '月', '年'].map((name, at) => ({ code: at + 1, name }))
export const checkMethods = [{ code: 0, name: '位置' }]
export const checkTypes = [
  { code: 0, name: '强制' },
  { code: 1, name: '自由' },
]

/** `status` of a visit: what somebody found there. */
export const findings = { fine: 1, broken: -1 } as const

/** `status` of a task and of its runs; `reported` names how many. */
export const runStates = { coming: 0, reported: 1, open: 2, done: 3, missed: 4, unfinished: 5 } as const
export const taskStates: Record<number, { text: string; look: 'wait' | 'sound' | 'bad' }> = {
  [runStates.coming]: { text: '未开始', look: 'bad' },
  [runStates.reported]: { text: '已执行', look: 'sound' },
  [runStates.open]: { text: '执行中', look: 'wait' },
  [runStates.done]: { text: '执行完成', look: 'sound' },
  [runStates.missed]: { text: '超时未开始', look: 'bad' },
  [runStates.unfinished]: { text: '超时未完成', look: 'bad' },
}
export const taskState = (status: unknown, count: unknown) => {
  const found = taskStates[Number(status)]
  return (
    found && (Number(status) === runStates.reported ? { ...found, text: `${found.text}${Number(count)}次` } : found)
  )
}

/** What a printed label holds. */
export const labelOf = ({ code, id }: { code: string; id: number }) => JSON.stringify({ code, id })
/** Other codes are none of ours. */
export const readLabel = (text: string): { code: string; id: number | string } | undefined => {
  try {
    const { code, id } = JSON.parse(text) as { code?: string; id?: number }
    return code && id ? { code: String(code), id } : undefined
  } catch {
    return undefined
  }
}

/** Lines and semicolons part the items of a point. */
export const checkItemsOf = (text: string) =>
  text
    .split(/[\n;；]/)
    .map(name => name.trim())
    .filter(Boolean)
    .map(name => ({ name }))

export const repairState = (status: unknown) =>
  [
    { text: '未维修', look: 'bad' },
    { text: '已维修', look: 'sound' },
  ][Number(status)]
