import { camera } from '~/model/rules/devices'
import { daysAt } from '../../core/jobs/scheduledJobs'
import type { FeatureContext } from '../../core/featureContext'
import { openAlarms } from './alarms'
import { serveAreas } from './areas'
import { openAverages } from './measuredAverages'
import { serveCameras } from './cameras'
import { serveCommands } from './commands'
import { furnishEquipment } from './demo'
import { openDevices } from './storedDevices'
import { openGateway } from './waysToDevices'
import { serveHistory } from './deviceHistory'
import { serveAlarmLimits } from './alarmLimits'
import { openLive } from './deviceReadings'
import { openPassersBy } from './passersBy'
import { serveRegistration } from './addAndChangeDevices'
import { openDeviceContext } from './deviceContext'
import { serveCurrentDevices } from './currentDevices'

/** Devices as they stand now, what they may be told, their limits and alarms, and what they have measured. */
export default ({ app, office, serve }: FeatureContext) => {
  const { store, settings } = office
  const cameras = settings.cameras ?? { livePort: 554, livePath: '/' }
  const book = openDevices(store)
  const { devices } = book
  const averages = openAverages(store)
  const passersBy = openPassersBy(store)
  const alarms = openAlarms(office, book)
  const live = openLive(store, averages, alarms.watch)

  const gateway = openGateway(settings.mqtt, cameras.livePort, {
    hear(device, said) {
      const isRead = live.hear(device, said)
      alarms.hear(device, said.alarm)
      if (device.deviceType === camera) passersBy.pass(device.id, said.enter, said.leave)
      return isRead
    },
    away(away) {
      for (const organizationId of new Set(away.map(device => device.organizationId)))
        alarms.tell(organizationId, '设备网关已断开：收不到设备状态和告警，也无法操作设备，请联系运维人员处理')
    },
  })
  const listen = () => gateway.hear(devices.find({ removed: null }))
  listen()
  app.addHook('preClose', finished => {
    gateway.close()
    office.atomic(() => {
      live.flush()
      passersBy.flush()
    })
    finished()
  })
  office.scheduledJobs.at('averages of devices', {
    *run(span) {
      for (const device of devices.find({ removed: null }))
        if (live.isOnline(device.id)) yield () => alarms.stand(device, live.stateOf(device.id))
      yield alarms.sumUp
      yield passersBy.flush
      if (span.to % (5 * 60_000) === 0) yield live.flush
    },
  })
  office.scheduledJobs.at('old averages of devices', {
    ends: true,
    *run(span) {
      if (daysAt('03:10', span).length) for (const { id } of devices.find()) yield () => averages.tidy(id)
    },
  })

  const deviceContext = openDeviceContext({
    office,
    serve,
    book,
    live,
    alarms,
    averages,
    passersBy,
    gateway,
    changed: () => office.after(listen),
  })
  for (const part of [
    serveCurrentDevices,
    serveRegistration,
    serveAreas,
    serveAlarmLimits,
    serveHistory,
    serveCommands,
  ])
    part(deviceContext)
  serveCameras({ app, office }, book, cameras)

  office.demo.scenes.equipment = past => furnishEquipment(office, past, book, { averages, alarms, passersBy, listen })
}
