import type { Envelope, Id, Page, Query } from '~/model/api/service'
import { actionsOf, type RowFacts } from '~/app/common/decisions/actions'
import { pickOne } from '~/app/common/form/pick'

export interface ListRow extends Pick<RowFacts, 'isApplicationUser' | 'isAuditUser' | 'auditResult'> {
  id: Id
  createTime: string
}
export type Action = 'view' | 'change' | 'audit'

/** One tab of a list: what it asks for, how a row reads, and where it leads. */
export interface Tab<Row extends ListRow = ListRow> {
  label: string
  ask(query: Query): Promise<Envelope<Page<Row>>>
  heading(row: Row): string
  facts(row: Row): (readonly [label: string, value: string])[]
  open(row: Row, action: Action): unknown
}
/** Keeps each tab's own rows typed. */
export const tab = <Row extends ListRow>(described: Tab<Row>) => described as unknown as Tab

const looks = ['wait', 'good', 'bad']
const texts = ['待审批', '审批通过', '审批驳回']
export const auditStateOf = (result: number) => ({ text: texts[result] ?? '', look: looks[result] ?? '' })

/** What to do with a row: asked in a sheet where there is a choice. */
export const chooseAction = async (kind: Parameters<typeof actionsOf>[0], facts: RowFacts): Promise<Action | undefined> => {
  const actions = actionsOf(kind, facts)
  if (actions.length < 2) return 'view'
  const chosen = await pickOne(actions.map(({ action, label }) => ({ code: action, name: label })))
  return (chosen || undefined) as Action | undefined
}
