import type { GivenId, OrganizationId, UserId } from '~/model/records/ids'
import type { Office } from '../../core/office'
import { refuse, refuseWithout } from '../../core/refusal'
import type { Asked } from '../../core/requests/http'
import type { Devices } from './storedDevices'

const manager = 'ROLE_OPERATION_MANAGER'

type Who = Pick<Asked, 'user' | 'here' | 'belongs'>

/** Everybody in a company sees its devices and areas; those who look after them change them. */
export const openDeviceRights = ({ staff }: Pick<Office, 'staff'>, { devices, areas }: Devices) => {
  const runs = (userId: UserId, organizationId: OrganizationId) =>
    staff.rolesOf(userId, organizationId).includes(manager)
  const managed = ({ user, here, belongs }: Who, named?: number) => {
    const organizationId = named ? belongs(named) : here()
    return runs(user.id, organizationId) ? organizationId : refuseWithout(manager)
  }
  /** One that the asker may look at, or with `changes` change. */
  const seen = ({ user, belongs }: Who, id: GivenId, changes = false) => {
    const device = devices.get(id)
    if (!device || device.removed) return refuse('设备不存在或已删除')
    belongs(device.organizationId)
    return changes && !runs(user.id, device.organizationId) ? refuseWithout(manager) : device
  }
  const areaOf = ({ user, belongs }: Who, id: GivenId, changes = false) => {
    const area = areas.get(id) ?? refuse('区域不存在')
    belongs(area.organizationId)
    return changes && !runs(user.id, area.organizationId) ? refuseWithout(manager) : area
  }

  return { runs, managed, seen, areaOf }
}
