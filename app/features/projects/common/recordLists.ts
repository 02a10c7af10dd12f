import { pmContractApi } from '~/model/api'
import type { Envelope, Id, Page, Query } from '~/model/api/service'
import type { Audited } from '~/model/records/projects'
import { pending } from '~/model/rules/decisionStates'
import { actionsOf, type RowFacts } from './projectRowActions'
import { pickOne } from '~/app/common/form/pickValue'
import { toast } from '~/app/frame/dialogs'

export interface ListRow extends Pick<RowFacts, 'isApplicationUser' | 'isAuditUser' | 'auditResult'> {
  id: Id
  createTime: string
  organizationName?: string
}
export type Action = 'view' | 'change' | 'audit'
/** What is decided on. */
export type Decided = Pick<Audited, 'id' | 'auditResult' | 'isAuditUser' | 'organizationName' | 'auditProcess'> & {
  isApplicationUser?: boolean
  pmProjectId?: Id
}
/** What a record's page is opened for. */
export type Purpose = Action | 'new'

/** By the code in the page's query; whoever comes without one reads. */
export const purposeOf = (codes: Partial<Record<Purpose, number>>, code: unknown) =>
  (Object.keys(codes) as Purpose[]).find(purpose => codes[purpose] === Number(code)) ?? 'view'

/** One tab of a list: what it asks for, how a row reads, and where it leads. */
export interface Tab<Row extends ListRow = ListRow> {
  label: string
  ask(query: Query): Promise<Envelope<Page<Row>>>
  heading(row: Row): string
  facts(row: Row): (readonly [label: string, value: string])[]
  open(row: Row, action: Action): unknown
  /** After the first tab: what its users may do beside reading, and how a sheet calls it; without a name it opens at once. */
  acts?(row: Row): Action | undefined
  audit?: string | ((row: Row) => string)
  /** Whether it says how it was decided; else every row does. */
  isJudged?(row: Row): boolean
}
/** Keeps each tab's own rows typed. */
export const tab = <Row extends ListRow>(described: Tab<Row>) => described as unknown as Tab

const looks = ['wait', 'good', 'bad']
const texts = ['待审批', '审批通过', '审批驳回']
export const auditStateOf = (result: number) => ({ text: texts[result] ?? '', look: looks[result] ?? '' })

/** One change at a time: told before somebody fills in the next. */
export const isChangeOpen = async (
  { id, pmProjectId }: { id: Id; pmProjectId: Id },
  pmObjectType: number,
  text: string,
) => {
  const { code, data, msg } = await pmContractApi.changeapproval({
    pmObjectId: id,
    pmObjectType,
    pmProjectId,
    auditResult: pending,
  })
  if (code || data) toast(code ? msg : text)
  return !!code || data
}

/** What to do with a row: asked in a sheet where there is a choice. */
export const chooseAction = async (
  kind: Parameters<typeof actionsOf>[0],
  title: string,
  facts: RowFacts,
): Promise<Action | undefined> => {
  const actions = actionsOf(kind, facts)
  if (actions.length < 2) return 'view'
  const chosen = await pickOne(
    actions.map(({ action, label }) => ({ code: action, name: label })),
    undefined,
    { title },
  )
  return (chosen || undefined) as Action | undefined
}
