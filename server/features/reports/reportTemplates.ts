/*
 * Keeps a template for each kind of report and organization, and answers from it which period
 * runs, who is asked and who still owes. Plans and lists are histories with the newest entry last:
 * change adds to them instead of overwriting, so that older periods can still be counted by what
 * held then. The steps given to the store bring earlier records into this shape, and of creates
 * what an organization lacks, so callers need no setup.
 */
import type { OrganizationId, UserId } from '~/model/records/ids'
import type { ReportRule } from '~/model/records/reports'
import {
  dayOffAt,
  ofEarlierVersion,
  type Period,
  periodsIn,
  type Plan,
  plannedAt,
  replanned,
} from '~/model/rules/reportPeriods'
import { reportKindOf, reportKinds } from '~/model/rules/reportForms'
import { rulesOf } from '~/model/rules/reportRules'
import type { Office } from '../../core/office'
import { kind, type Stored } from '../../core/data/records'
import { type Members, openWriters } from './whoWrites'

/** A kind of report in one company, with its rules and members since ever: a closed period is counted by its own. */
export interface Template {
  organizationId: OrganizationId
  reportType: number
  plans: Plan[]
  lists: Members[]
}
type Kept = Stored<Template>

export const openTemplates = (office: Office) => {
  const { store, staff, calendar } = office
  const templates = kind<Template>(store, 'report template', ['organizationId reportType'])
  const members = openWriters(office)
  /** Where few are spared, colleagues who join later write too. */
  const listed = (
    organizationId: OrganizationId,
    isChosen: (userId: UserId) => boolean,
  ): Pick<Members, 'named' | 'leftOut'> => {
    const all = staff.people(organizationId).map(({ userId }) => userId)
    // Splits the people into two lists, and each person lands in exactly one of them.
    const [named, leftOut] = [true, false].map(chosen => all.filter(id => isChosen(id) === chosen))
    // The shorter list is stored, and named on a tie. With 7 of 10 chosen the 3 others are kept as
    // leftOut, so a newcomer, being in no list, is asked; with 5 of 10 the newcomer is not.
    return leftOut.length < named.length ? { leftOut } : { named }
  }
  // The order matters, as the second step reads the lists that the first one creates. A record
  // without members gets a list with just since 0, because json_patch drops a key whose new value
  // is null.
  store.steps([
    {
      name: 'report templates know their past',
      run: `UPDATE ${templates.table} SET data = json_object('organizationId', data -> 'organizationId', 'reportType', data -> 'reportType',
              'plans', json_array(json_object('rules', data -> 'rules')),
              'lists', json_array(json_patch('{"since":0}', json_object('named', data -> 'members'))))`,
    },
    {
      name: 'report templates ask newcomers',
      run() {
        for (const { id, organizationId, lists } of templates.find()) {
          // A last list without named is left alone. Otherwise its people are split anew, and a
          // list is added if leaving out turns out shorter; the old one stays for the periods
          // before.
          const { leftOut } = lists.at(-1)!.named ? listed(organizationId, members.asked(lists)) : {}
          if (leftOut) templates.change(id, { lists: [...lists, { since: Date.now(), leftOut }] })
        }
      },
    },
    {
      name: 'reports that are due late are for their own day',
      run() {
        for (const { id, plans } of templates.find())
          templates.change(id, { plans: ofEarlierVersion(plans, Date.now(), calendar) })
      },
    },
  ])

  /** An office has a template of each kind from the first time it asks. */
  const of = (organizationId: OrganizationId): Kept[] => {
    const known = templates.find({ organizationId })
    // Comparing lengths is enough as long as there is at most one record of a kind.
    if (known.length === reportKinds.length) return known
    // Records that exist are kept and just the missing kinds are added, all or none, in the order
    // of reportKinds.
    return office.atomic(() =>
      reportKinds.map(
        it =>
          known.find(({ reportType }) => reportType === it.type) ??
          templates.add({
            organizationId,
            reportType: it.type,
            plans: [{ rules: rulesOf(it) }],
            lists: [{ since: 0 }],
          }),
      ),
    )
  }

  return {
    get: templates.get,
    all: () => templates.find(),
    of,
    // The result is certain for a type in reportKinds, since of fills the gaps; another type would
    // give undefined.
    ofType: (organizationId: OrganizationId, type: number) =>
      of(organizationId).find(({ reportType }) => reportType === type)!,

    rules: ({ plans }: Template) => plans.at(-1)!.rules,
    periodAt: ({ plans }: Template, moment = Date.now()): Period => plannedAt(plans, moment, calendar),
    dayOffAt: ({ plans }: Template, moment = Date.now()) => dayOffAt(plans, moment, calendar),
    /** The one that runs, and the last one, for which there may still be time. */
    latest(template: Template, moment: number) {
      // Reads periodAt through this, so latest must be called on the object and not taken out of
      // it.
      const running = this.periodAt(template, moment)
      // One millisecond before the running period began: for a day that began on 2 November at
      // 00:00 this looks at 1 November 23:59:59.999.
      return [running, this.periodAt(template, running.from - 1)]
    },
    periodsIn: ({ plans }: Template, from: string, to: string, { most }: { most?: number } = {}) =>
      periodsIn(plans, calendar, { from, to, most }),

    /** Who writes it now. */
    asks: ({ lists }: Template) => members.asked(lists),
    /** Of which periods somebody may still write. */
    owing: ({ organizationId, lists }: Template, userId: UserId) => members.owing(organizationId, lists, { userId }),
    missing({ organizationId, lists, reportType }: Template) {
      // Kinds that nobody can miss get a function with an empty answer, so callers need not tell
      // the cases apart.
      const { missedFrom } = reportKindOf(reportType)!
      return missedFrom === 'nobody'
        ? () => []
        : members.owing(organizationId, lists, { onlyChosen: missedFrom === 'chosen' })
    },
    keepUp: members.keepUp,

    change({ id, organizationId, plans, lists }: Kept, rules: ReportRule[], isChosen: (userId: UserId) => boolean) {
      const now = Date.now()
      const list = { since: now, ...listed(organizationId, isChosen) }
      // Compares text, so the order of keys counts. Overwriting since below keeps its place in
      // front, and the time alone makes no new list.
      const isSame = (one: object, other: object) => JSON.stringify(one) === JSON.stringify(other)
      templates.change(id, {
        plans: isSame(plans.at(-1)!.rules, rules) ? plans : replanned(plans, rules, now, calendar),
        lists: isSame({ ...lists.at(-1), since: now }, list) ? lists : [...lists, list],
      })
    },
  }
}
export type Templates = ReturnType<typeof openTemplates>
