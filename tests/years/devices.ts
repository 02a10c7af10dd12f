import { EventEmitter } from 'node:events'
import { expect, vi } from 'vitest'
import { deviceApi, noticeApi } from '~/model/api'
import { spans, statisticsOf } from '~/model/rules/devices'
import type { Dice, Life } from './life'
import type { Company, Place, Town } from './town'
import type { Person } from './world'

/** What a device of each kind says, from what to what, and how its alarms read: "key from to limit words". */
const measures: Record<number, string[]> = {
  3: ['pressureValue 0 2 pressure 压力值'],
  4: ['temperature -20 60 temperature 温度', 'humidity 10 90 humidity 湿度'],
  9: ['waterLevelValue 20 400 waterLevel 水位值'],
}
const kinds: Record<number, string> = { 2: '智慧消防', 3: '智慧压力', 4: '智慧温控', 7: '智慧门禁', 9: '智慧水位' }
const measuresOf = (type: number) =>
  (measures[type] ?? []).map(text => {
    const [key, from, to, limit, words] = text.split(' ')
    return { key, from: Number(from), to: Number(to), limit, words }
  })
const [fire, door] = [2, 7]
const minute = 60_000

interface Thing {
  id: number
  company: Company
  type: number
  name: string
  number: string
  topic: string
  orderNo: number | null
  areas: Set<number>
  limits: Record<string, number>
  /** Some repeat all figures, some only what has changed. */
  repeats: boolean
  isOn: boolean
  /** When it was switched off. */
  off: number
  /** What it has told the office. */
  said: Record<string, number>
  /** By the hour: between what each of its figures was. */
  hours: Map<number, Record<string, [least: number, most: number]>>
  /** Fires, and when each was heard last. */
  fires: Map<string, number>
  /** Limits that it has passed and that nobody has seen to. */
  open: Set<string>
  reset: number
  isGone?: boolean
}
interface Book {
  town: Town
  things: Thing[]
  areas: { id: number; company: Company; name: string }[]
  people: Map<Company, { entered: number; gone: number }>
  /** Beside the bosses these look after the devices, as long as they work there. */
  guards: Place[]
  /** Alarms on record, and how many of them the managers have read of. */
  records: Map<Company, Set<number>>
  told: Map<Company, { count: number; until: number }>
  /** Cameras that count, by their number. */
  cameras: { id: number; number: string; company: Company; isGone?: boolean }[]
  /** Of the last name that was given. */
  lastNumber: number
}

/** A broker without a network: what devices say, the office hears at once. */
class Line extends EventEmitter {
  static last: Line
  /** Several, while offices are compared. */
  static open = new Set<Line>()
  connected = true
  topics = new Set<string>()
  wishes: [topic: string, wish: Record<string, unknown>][] = []
  constructor() {
    super()
    Line.last = this
    Line.open.add(this)
    queueMicrotask(() => this.emit('connect'))
  }
  subscribe(topic: string, _: object, done: (error: Error | null) => void) {
    this.topics.add(topic)
    queueMicrotask(() => done(this.topics.has(topic) ? null : new Error('the line has broken')))
  }
  unsubscribe(topics: string[]) {
    for (const topic of topics) this.topics.delete(topic)
  }
  publish(topic: string, text: string) {
    this.wishes.push([topic, JSON.parse(text) as Record<string, unknown>])
  }
  /** By the office, which hears nothing any more. */
  isOver = false
  end() {
    this.isOver = true
    this.falls()
  }
  falls() {
    this.connected = false
    this.topics.clear()
    Line.open.delete(this)
  }
  breaks() {
    this.falls()
    this.emit('close')
    setTimeout(() => {
      if (this.isOver) return
      this.connected = true
      Line.open.add(this)
      this.emit('connect')
    })
  }
}
vi.doMock('mqtt', () => ({ connect: () => new Line() }))
const send = async (topic: string, said: object, seconds = 3) => {
  const listens = () => Line.last.connected && [...Line.open].every(({ topics }) => topics.has(topic))
  for (let tries = 0; tries < 2000 && !listens(); tries++) await new Promise(resolve => setTimeout(resolve, 1))
  expect([...Line.last.topics], 'the office listens to each device').toContain(topic)
  vi.setSystemTime(Date.now() + seconds * 1000)
  for (const line of Line.open) line.emit('message', topic, Buffer.from(JSON.stringify(said)), { retain: false })
}

const live = ({ things }: Book) => things.filter(({ isGone }) => !isGone)
const sharers = (book: Book, { topic }: Thing) => live(book).filter(other => other.topic === topic)

const says = async (book: Book, thing: Thing, said: Record<string, unknown>, seconds?: number) => {
  await send(thing.topic, sharers(book, thing).length > 1 ? { ...said, number: thing.number } : said, seconds)
  book.town.world.write(`${thing.name} says ${JSON.stringify(said)}`)
  for (const [key, value] of Object.entries(said)) if (typeof value === 'number') thing.said[key] = value
  const hour = Math.floor(Date.now() / 3_600_000) * 3_600_000
  const known = thing.hours.get(hour) ?? {}
  for (const [key, value] of Object.entries(thing.said))
    known[key] = [Math.min(value, known[key]?.[0] ?? value), Math.max(value, known[key]?.[1] ?? value)]
  thing.hours.set(hour, known)
}
const signs = (book: Book, thing: Thing, seconds?: number) =>
  says(book, thing, thing.repeats ? thing.said : {}, seconds)
/** Some minutes in which the device is there. */
const stay = async (book: Book, thing: Thing, minutes: number) => {
  for (let at = 0; at < 2 * minutes; at++) {
    await signs(book, thing)
    await book.town.world.wait(0.5)
  }
}

const notices = async ({ town }: Book, company: Company, reader = company.boss) => {
  const { records } = await town.need(
    reader,
    () => noticeApi.querynoticelist({ typeCode: 'NOTICE', pageSize: 30 }),
    company,
  )
  return records.filter(({ approvalType }) => approvalType === 100).map(({ id, name }) => ({ id, name: name ?? '' }))
}
const alarmsOf = async ({ town }: Book, { id, company }: Thing) =>
  (
    await town.need(
      company.boss,
      () => deviceApi.getdeviceIdPolice({ deviceIds: id, isHandle: 0, pageSize: -1 } as object),
      company,
    )
  ).records

const day = 86_400_000
const count = async (book: Book, company: Company) => {
  const { town, records } = book
  const known = records.get(company) ?? new Set()
  records.set(company, known)
  const deviceIds = live(book)
    .filter(thing => thing.company === company)
    .map(({ id }) => id)
    .join()
  const recent = await town.need(
    company.boss,
    () => deviceApi.getdeviceIdPolice({ deviceIds, startTime: Date.now() - 2 * day, pageSize: -1 } as object),
    company,
  )
  for (const { id } of recent.records) known.add(id)
  return known.size
}
/** How many alarms the notices of the managers tell of, each by itself or together with others. */
const countTold = async ({ town, told }: Book, company: Company) => {
  const { count: before, until } = told.get(company) ?? { count: 0, until: 0 }
  const { records } = await town.need(
    company.boss,
    () => noticeApi.querynoticelist({ typeCode: 'NOTICE', pageSize: -1 }),
    company,
  )
  const news = records.filter(({ id, approvalType }) => approvalType === 100 && Number(id) > until)
  const now = news.reduce((sum, { name }) => sum + Number(/ 等(\d+)条告警$/.exec(name ?? '')?.[1] ?? 1), before)
  told.set(company, { count: now, until: Math.max(until, ...news.map(({ id }) => Number(id))) })
}

const form = ({
  type,
  name,
  number,
  topic,
  orderNo,
  limits = {},
}: Pick<Thing, 'type' | 'name' | 'number' | 'topic' | 'orderNo'> & Partial<Thing>) => ({
  agreementType: 1,
  deviceType: type,
  name,
  number,
  orderNo,
  addressIP: '192.0.2.1',
  directorName: '周',
  directorPhone: '1380',
  mountAddress: '一层',
  clientId: 'years',
  subTopic: `${topic}/hear`,
  pubTopic: topic,
  isHaveRule: Object.keys(limits).length ? 1 : 0,
  revertType: 0,
  marking: '',
  manufacturer: '',
  username: '',
  password: '',
  port: '',
})
const rowsOf = async ({ town }: Book, company: Company, type: number) =>
  (await town.need(company.boss, () => deviceApi.getdevicelist({ deviceTypes: type }), company))[type]
const cameraForm = (number: string) => ({
  agreementType: 2,
  deviceType: 6,
  name: `${number}号口`,
  number,
  addressIP: `192.0.2.${number}`,
  directorName: '周',
  directorPhone: '1380',
  mountAddress: '一层',
  port: '554',
  username: 'eye',
  password: 'eye',
  isPassengerFlow: 1,
  isThermalLmaging: 0,
  isReplay: 0,
  orderNo: null,
  marking: '',
  manufacturer: '',
  subTopic: '',
  pubTopic: '',
})
const isSame = (one: Pick<Thing, 'type' | 'number' | 'topic'>, other: Pick<Thing, 'type' | 'number' | 'topic'>) =>
  one.type === other.type && one.number === other.number && one.topic === other.topic

/** Of a new or changed device: few numbers and topics, so that they come again. */
const placeOf = (company: Company, type: number, dice: Dice) => ({
  number: String(dice.below(3) + 1),
  topic: `years/${company.id}/${type}/${dice.below(4)}`,
})
/** What managers do with one of their devices, or see it do, while there are some that fit. */
const deed = (
  fits: (thing: Thing, book: Book) => unknown,
  does: (it: { thing: Thing; book: Book; who: Person; dice: Dice }) => unknown,
  often = 3,
): Life<Book>['acts'][string] => {
  const those = (book: Book) => live(book).filter(thing => fits(thing, book))
  return {
    often,
    by: book => [...new Set(those(book).map(({ company }) => company.boss))],
    does: async (who, book, dice) =>
      does({ book, who, dice, thing: dice.pick(those(book).filter(({ company }) => company.boss === who)) }),
  }
}
const isMeasured = ({ type }: Thing) => type in measures

/** Managers register, change and remove devices; these speak, fall silent, burn; the office restarts in between. */
export const devices: Life<Book> = {
  async begins(town) {
    town.world.settings.mqtt = { url: 'mqtt://years' }
    const { staff } = town.world.office
    const guards = town.companies.map(company => town.staff().find(place => place.company === company)!)
    for (const { person, company } of [
      ...guards,
      ...town.companies.map(company => ({ person: company.boss, company })),
    ]) {
      const { id, roles } = staff.membership(person.id, company.id)!
      staff.memberships.change(id, { roles: [...new Set([...roles, 'ROLE_OPERATION_MANAGER'])] })
    }
    await town.world.restart()
    return {
      town,
      things: [],
      areas: [],
      people: new Map(),
      guards,
      records: new Map(),
      told: new Map(),
      cameras: [],
      lastNumber: 0,
    }
  },
  acts: {
    'registers a device': {
      often: 6,
      by: ({ town }) => town.bosses,
      async does(who, book, dice) {
        const company = book.town.ledBy(who)
        const type = Number(dice.pick(Object.keys(kinds)))
        const thing = {
          type,
          name: `设备${++book.lastNumber}`,
          ...placeOf(company, type, dice),
          orderNo: dice.chance(50) ? null : dice.below(9) + 1,
        }
        const past = book.things.filter(other => isSame(other, thing))
        // A removed one may have been moved to where another was: the newest comes back.
        const known = past.find(({ isGone }) => !isGone) ?? past.at(-1)
        const { code, msg } = await book.town.ask(who, () => deviceApi.adddevice(form(thing)), company)
        if (known && !known.isGone) return expect([code === 0, msg]).toEqual([false, '该设备已添加，请勿重复添加'])
        expect(msg).toBe('添加成功')
        const { deviceId } = (await rowsOf(book, company, type)).find(({ deviceName }) => deviceName === thing.name)!
        expect(
          book.things.find(({ id }) => id === deviceId),
          'the device with this past',
        ).toBe(known)
        const now = {
          ...thing,
          company,
          limits: {},
          repeats: dice.chance(50),
          isOn: true,
          off: 0,
          said: {},
          areas: known?.areas ?? new Set<number>(),
          isGone: undefined,
          open: new Set<string>(),
          fires: new Map<string, number>(),
          reset: 0,
        }
        if (known) return Object.assign(known, now)
        book.things.push({ ...now, id: deviceId, hours: new Map() })
      },
    },
    'changes a device': deed(
      () => true,
      async ({ thing, book, who, dice }) => {
        const changed = {
          ...thing,
          name: `设备${++book.lastNumber}`,
          orderNo: dice.below(9) + 1,
          ...(dice.chance(30) ? placeOf(thing.company, thing.type, dice) : {}),
        }
        const isTaken = live(book).some(other => other !== thing && isSame(other, changed))
        const { msg } = await book.town.ask(who, () => deviceApi.putdevice(thing.id, form(changed)), thing.company)
        expect(msg).toBe(isTaken ? '该设备已添加，请勿重复添加' : '修改成功')
        if (isTaken) return
        // Another device hangs there now.
        if (changed.topic !== thing.topic) changed.said = {}
        Object.assign(thing, changed)
      },
    ),
    'removes a device': deed(
      () => true,
      async ({ thing, book, who }) => {
        await count(book, thing.company)
        await book.town.need(who, () => deviceApi.deldevice(thing.id), thing.company)
        thing.isGone = true
      },
    ),
    'makes an area': {
      by: ({ town, areas }) => (areas.length < 6 ? town.bosses : []),
      async does(who, book) {
        const company = book.town.ledBy(who)
        const name = `区域${++book.lastNumber}`
        await book.town.need(
          who,
          () => deviceApi.adddevicegroup({ name, orderNo: 1, regionX: '0', regionY: '0', regionZ: '0' }),
          company,
        )
        const { records } = await book.town.need(who, () => deviceApi.getdevicegrouplist({ pageSize: -1 }), company)
        book.areas.push({ id: records.find(area => area.name === name)!.id, company, name })
      },
    },
    'puts a device into an area, or takes it out': deed(
      ({ company }, { areas }) => areas.some(area => area.company === company),
      async ({ thing, book, who, dice }) => {
        const { id } = dice.pick(book.areas.filter(({ company }) => company === thing.company))
        const isIn = thing.areas.has(id)
        await book.town.need(
          who,
          () => (isIn ? deviceApi.detachdevicegroup : deviceApi.joindevicegroup)(id, { deviceIds: thing.id }),
          thing.company,
        )
        if (isIn) thing.areas.delete(id)
        else thing.areas.add(id)
      },
      6,
    ),
    'sets limits': deed(
      isMeasured,
      async ({ thing, book, who, dice }) => {
        const limits: Record<string, number> = {}
        const none = Object.fromEntries(
          measuresOf(thing.type).flatMap(({ limit }) =>
            [`${limit}UpperValue`, `${limit}LowerValue`].map(key => [key, '']),
          ),
        )
        for (const { limit, from, to } of measuresOf(thing.type)) {
          if (dice.chance(70)) limits[`${limit}UpperValue`] = from + (to - from) * 0.7
          if (dice.chance(70)) limits[`${limit}LowerValue`] = from + (to - from) * 0.3
        }
        await book.town.need(
          who,
          () =>
            deviceApi.adddeviceIdrule({
              name: '限值',
              deviceId: thing.id,
              content: JSON.stringify({ ...none, ...limits }),
            }),
          thing.company,
        )
        thing.limits = limits
      },
      6,
    ),
    'sees a figure change': deed(
      isMeasured,
      async ({ thing, book, dice }) => {
        thing.isOn = true
        const { key, from, to } = dice.pick(measuresOf(thing.type))
        await says(book, thing, { [key]: Math.round((from + ((to - from) * dice.below(100)) / 100) * 100) / 100 })
        await stay(book, thing, 5)
        const records = await alarmsOf(book, thing)
        for (const { key, limit, words } of measuresOf(thing.type)) {
          const value = thing.said[key]
          for (const [side, ruleType, bound] of [
            ['大于', 1, thing.limits[`${limit}UpperValue`]],
            ['小于', 2, thing.limits[`${limit}LowerValue`]],
          ] as const) {
            if (value === undefined || bound === undefined || (ruleType === 1 ? value <= bound : value >= bound))
              continue
            // After a reset it is quiet for a quarter of an hour.
            if (Date.now() - thing.reset < 20 * minute) continue
            const text = `${side}${words}`
            expect(
              records.map(({ ruleType }) => ruleType),
              `${thing.name}: ${text}`,
            ).toContain(ruleType)
            thing.open.add(text)
          }
        }
      },
      15,
    ),
    'hears of a fire': deed(
      ({ type }) => type === fire,
      async ({ thing, book, dice }) => {
        thing.isOn = true
        for (let at = dice.below(4); at >= 0; at--) {
          const [address, command] = [`${dice.below(4) + 1}楼`, dice.pick(['火警', '火警', '故障', '火警恢复'])]
          const before = await notices(book, thing.company)
          await says(book, thing, { alarm: { address, command, typeName: '烟感' } })
          const text = `${thing.name} ${address}-${command}`
          const last = thing.fires.get(text) ?? -Infinity
          const news = (await notices(book, thing.company)).filter(
            ({ id, name }) => name === `智慧消防：${text}` && !before.some(notice => notice.id === id),
          ).length
          thing.fires.set(text, Date.now())
          if (command === '火警' && Date.now() - last > 15 * minute) expect(news, `${text} is told at once`).toBe(1)
          for (const guard of news ? book.guards : []) {
            const { person, company } = guard
            if (company !== thing.company || book.town.placeOf(person, company) !== guard || !book.town.isHere(person))
              continue
            expect(
              (await notices(book, company, person)).map(({ name }) => name),
              `${person.name} reads of it`,
            ).toContain(`智慧消防：${text}`)
          }
          if (Date.now() - last < 9 * minute) expect(news, `${text} is told again`).toBe(0)
          // What burns there next is another fire.
          if (command === '火警恢复') thing.fires.delete(`${thing.name} ${address}-火警`)
          thing.open.add(text)
        }
        if (dice.chance(50)) await stay(book, thing, dice.below(12))
      },
      12,
    ),
    'resets alarms': deed(
      ({ open }) => open.size,
      async ({ thing, book, who }) => {
        await book.town.need(who, () => deviceApi.warningReset({ deviceIds: thing.id }), thing.company)
        thing.open.clear()
        thing.fires.clear()
        thing.reset = Date.now()
      },
    ),
    'opens or closes a door': deed(
      ({ type }) => type === door,
      async ({ thing, book, who, dice }) => {
        thing.isOn = true
        await signs(book, thing)
        const { accessStatus } = thing.said
        const wish = accessStatus === 1 ? 0 : 1
        // The office may end, and open another one, as soon as it has sent the command.
        const line = Line.last
        const { code, msg } = await book.town.ask(
          who,
          () => deviceApi.deviceoperate({ deviceId: thing.id, type: wish ? 6 : 7 }),
          thing.company,
        )
        if (accessStatus === undefined) {
          expect([code === 0, msg]).toEqual([false, '设备尚未上报当前状态，无法操作'])
          return says(book, thing, { accessStatus: dice.below(2) })
        }
        expect(msg).toBe('操作成功')
        const isShared = sharers(book, thing).length > 1
        expect(line.wishes.at(-1)).toEqual([
          `${thing.topic}/hear`,
          isShared ? { accessStatus: wish, number: thing.number } : { accessStatus: wish },
        ])
        if (dice.chance(80)) await says(book, thing, { accessStatus: wish })
      },
      8,
    ),
    'sees the broker start anew': deed(
      () => true,
      () => Line.last.breaks(),
    ),
    'misses a device': deed(
      ({ isOn }) => isOn,
      async ({ thing, book, dice }) => {
        // Its last will, or nothing at all.
        if (dice.chance(50))
          await send(thing.topic, { status: 0, ...(sharers(book, thing).length > 1 ? { number: thing.number } : {}) })
        thing.isOn = false
        thing.off = Date.now()
      },
    ),
    'counts people': {
      often: 6,
      by: ({ town }) => town.bosses,
      async does(who, book, dice) {
        const company = book.town.ledBy(who)
        const own = book.cameras.filter(camera => camera.company === company && !camera.isGone)
        if (!own.length || dice.chance(10)) {
          const number = String(book.cameras.length + 1)
          await book.town.need(who, () => deviceApi.adddevice(cameraForm(number)), company)
          const { records } = await book.town.need(
            who,
            () => deviceApi.getjklist({ pageSize: -1, agreementType: 2, deviceTypeValues: 6 }),
            company,
          )
          book.cameras.push({
            id: records.find(camera => camera.number === number && camera.name === `${number}号口`)!.id,
            number,
            company,
          })
          return
        }
        const camera = dice.pick(own)
        const total = book.people.get(company) ?? { entered: 0, gone: 0 }
        book.people.set(company, total)
        for (let at = dice.below(20); at >= 0; at--) {
          const [enter, leave] = [dice.below(5), dice.below(5)]
          await send(`office/camera/${camera.number}`, { enter, leave })
          total.entered += enter
          total.gone += leave
        }
        if (!dice.chance(15)) return
        await book.town.need(who, () => deviceApi.deldevice(camera.id), company)
        camera.isGone = true
      },
    },
  },

  async notes(book) {
    for (const company of book.town.companies) {
      await countTold(book, company)
      await count(book, company)
    }
    vi.setSystemTime(Date.now() + 3000)
    for (const thing of live(book)) if (thing.isOn) await signs(book, thing, 0)
  },
  async holds(book) {
    const { town, told, records } = book
    for (const company of town.companies) {
      expect(told.get(company)!.count, `alarms of ${company.name} that were told`).toBe(records.get(company)!.size)
      const own = live(book).filter(thing => thing.company === company)
      const reader = town.members(company).at(-1)!
      for (const type of new Set(own.map(({ type }) => type))) {
        const rows = (await town.need(reader, () => deviceApi.getdevicelist({ deviceTypes: type }), company))[type]
        const inOrder = own
          .filter(thing => thing.type === type)
          .sort((one, other) => (one.orderNo ?? 1e6) - (other.orderNo ?? 1e6) || one.id - other.id)
        expect(
          rows.map(({ deviceName }) => deviceName),
          `devices of ${company.name}`,
        ).toEqual(inOrder.map(({ name }) => name))
        for (const [at, thing] of inOrder.entries()) {
          const row = rows[at]
          expect(
            Object.fromEntries(Object.keys(thing.said).map(key => [key, row[key]])),
            `figures of ${thing.name}`,
          ).toEqual(thing.said)
          if (type === door && thing.said.accessStatus === undefined)
            expect(row.accessStatus, `${thing.name} hasn't said how it stands`).toBeUndefined()
          if (thing.isOn || Date.now() - thing.off > 2 * minute)
            expect(row.status, `whether ${thing.name} is there`).toBe(thing.isOn ? 1 : 0)
          if (thing.open.size)
            expect(row.warningStatus, `open alarms of ${thing.name}: ${[...thing.open].join()}`).toBe(0)
          else if (type === fire || type === door) expect(row.warningStatus, `${thing.name} has no alarm`).toBe(1)
        }
      }
      for (const area of book.areas.filter(area => area.company === company)) {
        const listed = await town.need(reader, () => deviceApi.getdeviceregion(area.id, {}), company)
        expect(listed.map(({ id }) => id).sort(), `devices in ${area.name}`).toEqual(
          own
            .filter(({ areas }) => areas.has(area.id))
            .map(({ id }) => id)
            .sort(),
        )
      }
      const total = book.people.get(company)
      const [flow] = (await town.need(reader, () => deviceApi.getpassengerflow({}), company)).records
      if (total)
        expect(flow, `who has passed the cameras of ${company.name}`).toEqual({
          enterPeopleTotal: total.entered,
          leavePeopleTotal: total.gone,
        })

      // Each day another device's chart of the day before.
      const thing = town.todays(own.filter(isMeasured))
      if (!thing) continue
      const asked = statisticsOf(spans.day, new Date(Date.now() - 3_600_000))
      const chart = await town.need(
        reader,
        () => deviceApi.getdeviceIdDetail({ deviceId: thing.id, ...asked }),
        company,
      )
      const midnight = new Date(asked.startTime.replace(' ', 'T')).getTime()
      for (const [at, { currentDate, dataJSON }] of chart.deviceStatisticsDetailDataVOS.entries()) {
        const known = thing.hours.get(midnight + at * 3_600_000) ?? {}
        for (const { key } of measuresOf(thing.type)) {
          const drawn = dataJSON[`${key.replace(/Value$/, '')}AverageValue`]
          const [least, most] = known[key] ?? []
          const place = `${key} of ${thing.name} at ${currentDate}`
          if (least === undefined) expect(drawn, place).toBeUndefined()
          else
            expect(
              drawn >= least - 0.01 && drawn <= most! + 0.01,
              `${place}: ${drawn}, said between ${least} and ${most}`,
            ).toBe(true)
        }
      }
    }
  },
}
