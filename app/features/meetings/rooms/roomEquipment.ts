/**
 * Codes count from 1 in this order, so inserting a name shifts those after it.
 */
export const devices = ['电视', '电话', '投影', '白板', '视频'].map((name, at) => ({ code: at + 1, name }))

/** "1,3" as 电视,投影 */
export const namesOfDevices = (codes: string | number[] = '') =>
  (codes.length ? String(codes).split(',') : [])
    .map(code => devices.find(device => device.code === Number(code))?.name ?? '')
    .join()
