/** What a warehouse writes down: what came in, went out, and was handed out to somebody. */
export const stockRecords = { in: 1, out: 2, distributed: 3 } as const
export const stockRecordNames: Record<number, string> = {
  [stockRecords.in]: '入库记录',
  [stockRecords.out]: '出库记录',
  [stockRecords.distributed]: '分发记录',
}

/** `stockType` of a movement. */
export const movements = { out: 0, in: 1 } as const
