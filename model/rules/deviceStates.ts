/** A device that says nothing for so long is away. */
export const awayAfter = 60_000

const states = { status: { 1: '在线', other: '离线' }, warningStatus: { 1: '正常', other: '告警' } }
/** How a device stands, in words; who is away raises no alarm. */
export const stateOf = (
  key: keyof typeof states,
  { status, warningStatus }: { status?: unknown; warningStatus?: unknown },
) => {
  const isGood = Number(key === 'status' ? status : warningStatus) === 1
  const isAway = Number(status) !== 1
  return { text: isGood ? states[key][1] : states[key].other, look: isGood ? 'sound' : isAway ? '' : 'bad' }
}
