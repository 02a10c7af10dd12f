import { connect } from 'node:net'
import { camera } from '~/model/rules/devices'
import { type Broker, overBroker } from './broker'
import type { Ears, StoredDevice } from './storedDevices'
import { simulated } from './simulatedDevices'

const round = 25_000
/** A camera says nothing of itself: it is there while its port answers. */
const knocking = (port: number, heard: Ears['hear']) => {
  let cameras: StoredDevice[] = []
  const knock = () => {
    for (const device of cameras) {
      const line = connect({ host: device.addressIP, port, timeout: 5000 })
      line.once('connect', () => void (line.destroy(), cameras.includes(device) && heard(device, {})))
      line.once('timeout', () => line.destroy()).on('error', () => {})
    }
  }
  const clock = setInterval(knock, round).unref()
  return {
    hear(devices: StoredDevice[]) {
      cameras = devices
      knock()
    },
    close: () => clearInterval(clock),
  }
}

/** The ways to all devices: those of the demo are made up, cameras are looked for, the others speak through a broker. */
export const openGateway = (broker: Broker | undefined, cameraPort: number, { hear, away }: Ears) => {
  let trouble = ''
  /** Whatever a device says, and however full the disk is: the office stays open. */
  const safe = <T>(what: string, work: () => T) => {
    try {
      const result = work()
      trouble = ''
      return result
    } catch (error) {
      if (String(error) !== trouble) console.error(what, error)
      trouble = String(error)
    }
  }
  const heard: Ears['hear'] = (device, said) =>
    safe(`a message of the device ${device.id}:`, () => hear(device, said)) ?? true
  const real =
    broker &&
    overBroker(broker, { hear: heard, away: devices => safe('the devices’ broker is away:', () => away(devices)) })
  const cameras = knocking(cameraPort, heard)
  const made = simulated(heard)
  return {
    hear(devices: readonly StoredDevice[]) {
      real?.hear(devices)
      cameras.hear(devices.filter(({ deviceType, isSimulated }) => deviceType === camera && !isSimulated))
      made.hear(devices.filter(({ isSimulated }) => isSimulated))
    },
    wish: (device: StoredDevice, state: Record<string, unknown>) =>
      device.isSimulated ? made.wish(device, state) : !!real?.wish(device, state),
    close() {
      real?.close()
      cameras.close()
      made.close()
    },
  }
}
