import { attendanceApi } from '~/model/api'
import type { Envelope, Id, Page } from '~/model/api/service'
import type { ClockPosition, ClockRule, ClockShiftCycle, OvertimeRule, SpecialDate } from '~/model/records/attendance'
import { listOfParams, ruleTemplate } from '~/model/rules/attendance/clockRuleSettings'
import type { Shift } from '~/model/rules/attendance/workTimesEditor'
import { isOwnOffice } from '~/app/common/request'
import { type Address, usePageQuery, useWorkOwner } from '~/app/frame/pages'
import { type ForPage, pageWork } from '~/app/frame/pageWork'
import { storage } from '~/app/frame/storage'
import { offerPastDays } from './offerPastDays'
import type { Node } from './pickedMembers'

export type Draft = Omit<ClockRule, 'id' | 'clockShifts' | 'ruleMembers' | 'ruleWhiteList'> & {
  id?: Id
  clockShifts: Shift[]
  /** As the picker gives them. */
  members: Node[]
  spared: Node[]
}

declare module '~/app/frame/pageWork' {
  interface PageWork {
    clockTempleat: Draft
    /** The saved rule as the office had it when it was read last: what differs was changed here. */
    clockOpened: ClockRule
  }
}

export const emptyDraft = (): Draft => {
  const { overtimes, ruleMembers: _, ruleWhiteList: __, ...template } = ruleTemplate()
  return {
    ...template,
    name: '',
    clockPositions: [],
    overtimes: overtimes.map(it => ({ ...it, overtimeParams: listOfParams(it.overtimeParams) })),
    members: [],
    spared: [],
  }
}

/**
 * The rule in an editor, as far as it has come. A new one lies here whole until it is made. Of a saved one most parts
 * are changed at the office at once; the rest waits here for the editor's button.
 */
export const draftOf = (editor: number) => {
  const work = pageWork('clockTempleat', editor)
  const get = () => work.value ?? emptyDraft()
  return {
    get,
    change: (parts: Partial<Draft>) => void (work.value = { ...get(), ...parts }),
    isBegun: () => !!work.value,
  }
}

/** Settings pages know a rule by its id; -1 is the one that isn't made yet. */
export interface RuleQuery extends ForPage {
  id?: Id
  ruleType?: number
}
/** With the editor whose draft they change. */
export type Edited = RuleQuery & { workOf: number }
/** For which rule and editor this page was opened: it hands both on. */
export const useRule = <A extends Address>() => ({ ...usePageQuery<A>(), workOf: useWorkOwner() })
export const isSaved = ({ id }: RuleQuery) => !!id && Number(id) !== -1

/** What the form of such a part is about, whatever others stand beside it. */
export const aboutPart = ({ id }: RuleQuery, part: { id?: Id } | undefined, at: number | undefined) => ({
  rule: id,
  part: part?.id ?? at,
})

/** What a rule has several of. Pages change it alike, wherever it lies. */
export interface Part<Entry> {
  /** ms to read the office's answer before the page goes back. */
  after: number
  list(): Promise<Envelope<Page<Entry>>>
  /** `at`: where it stands in the list; without it, it is added. `opened`: as it was before, so that others' changes stay. */
  save(entry: Entry, at?: number, opened?: Entry): Promise<Envelope>
  remove(entry: Entry, at: number): Promise<Envelope>
}

const since = (opened: object | undefined) => (opened && isOwnOffice() ? { opened } : {})

/** What lies on the phone is changed without a word. */
export const done = <T>(data: T) => Promise.resolve<Envelope<T>>({ code: 0, msg: '', data })

const drafted = <Name extends 'clockShifts' | 'clockPositions' | 'specialDates'>(
  { workOf }: Edited,
  name: Name,
): Part<Draft[Name][number]> => {
  type Entry = Draft[Name][number]
  const draft = draftOf(workOf)
  const read = () => draft.get()[name] as Entry[]
  const write = (entries: Entry[]) => done(draft.change({ [name]: entries }))
  return {
    after: 0,
    list: () => done({ records: read(), total: read().length }),
    save: (entry, at) =>
      write(at === undefined ? [...read(), entry] : read().map((other, index) => (index === at ? entry : other))),
    remove: (_, at) => write(read().filter((_, index) => index !== at)),
  }
}

export const askedOf = ({ id, ruleType }: RuleQuery) => ({
  ruleId: id!,
  clockType: ruleType,
  projectId: 1,
  organizationId: storage.get('OrganizingId'),
})

export const shiftsOf = (rule: Edited): Part<Shift> =>
  isSaved(rule)
    ? {
        after: 1500,
        list: () => attendanceApi.inquireTime({ ...askedOf(rule), isWorkday: 1 }),
        save(shift, _, opened) {
          const sent = { ruleType: rule.ruleType, ruleId: rule.id, ...shift }
          const saving = shift.id
            ? attendanceApi.putTime(shift.id, { ...sent, ...since(opened) })
            : attendanceApi.addTime(sent)
          return offerPastDays(rule.id!, saving)
        },
        remove: ({ id }) => offerPastDays(rule.id!, attendanceApi.delTime(id!)),
      }
    : drafted(rule, 'clockShifts')

/** Saved rules alone have them. */
export const cyclesOf = (rule: RuleQuery): Part<Omit<ClockShiftCycle, 'id'> & { id?: Id }> => ({
  after: 1500,
  list: () => attendanceApi.shiftCycleList({ ...askedOf(rule), isWorkday: 1 }),
  save(cycle, _, opened) {
    const sent = { ...cycle, ...askedOf(rule) }
    return cycle.id
      ? attendanceApi.putshiftCycle(cycle.id, { ...sent, ...since(opened) })
      : attendanceApi.addshiftCycle(sent)
  },
  remove: ({ id }) => attendanceApi.delshiftCycle(id!),
})

export const placesOf = (rule: Edited): Part<ClockPosition> =>
  isSaved(rule)
    ? {
        after: 0,
        list: () => attendanceApi.inquireLocation(askedOf(rule)),
        save: (place, _, opened) =>
          offerPastDays<unknown>(
            rule.id!,
            place.id
              ? attendanceApi.putLocation(rule.id!, place.id, { ...place, ...since(opened) })
              : attendanceApi.addLocation(rule.id!, { ...place, ruleType: rule.ruleType }),
          ),
        remove: ({ id }) => offerPastDays(rule.id!, attendanceApi.deLocation(rule.id!, id!)),
      }
    : drafted(rule, 'clockPositions')

export const datesOf = (rule: Edited): Part<SpecialDate> =>
  isSaved(rule)
    ? {
        after: 1500,
        list: () => attendanceApi.inquireSpecialDates(askedOf(rule)),
        save: (date, _, opened) =>
          offerPastDays<unknown>(
            rule.id!,
            date.id
              ? attendanceApi.putSpecialDates(rule.id!, date.id, { ...date, ...since(opened) })
              : attendanceApi.addSpecialDates(rule.id!, date),
          ),
        remove: ({ id }) => offerPastDays(rule.id!, attendanceApi.delSpecialDates(rule.id!, id!)),
      }
    : drafted(rule, 'specialDates')

export const overtimesOf = (rule: Edited) =>
  isSaved(rule)
    ? {
        after: 100,
        read: () => attendanceApi.getOvertimeRule(rule.id!),
        save: (overtimes: OvertimeRule[], opened: OvertimeRule[]) =>
          offerPastDays(
            rule.id!,
            attendanceApi.putOverTime(
              rule.id!,
              isOwnOffice() ? { overtimes, opened: { overtimes: opened } } : overtimes,
            ),
          ),
      }
    : {
        after: 0,
        read: () => done(draftOf(rule.workOf).get().overtimes),
        save: (overtimes: OvertimeRule[], _: OvertimeRule[]) => done(draftOf(rule.workOf).change({ overtimes })),
      }

/** No clocking on public holidays. */
export const holidaysOf = (rule: Edited) => (isFree: boolean) => {
  draftOf(rule.workOf).change({ festivalHolidayNoClock: Number(isFree) })
  return isSaved(rule)
    ? offerPastDays(rule.id!, attendanceApi.putHolidays(rule.id!, { isHolidayNoClock: Number(isFree) }))
    : done(null)
}
