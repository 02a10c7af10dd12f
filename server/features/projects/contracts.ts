import { pmContractApi } from '~/model/api'
import { contractBodies } from '~/model/bodies/finance'
import type { PmContract } from '~/model/records/finance'
import type { UserId } from '~/model/records/ids'
import { passed, rejected } from '~/model/rules/decisionStates'
import { contractTypes, roles } from '~/model/rules/projectOptions'
import type { FeatureContext } from '../../core/featureContext'
import { done } from '../../core/requests/replies'
import { refuse } from '../../core/refusal'
import { type Kept, managed } from './fileAndChangeRecords'
import { asMs, decideWith, midnight, type Projects } from './storedProjects'

interface Contract extends Pick<
  PmContract,
  | 'name'
  | 'pmContractType'
  | 'signedByPartyA'
  | 'signedByPartyB'
  | 'amount'
  | 'startDate'
  | 'endDate'
  | 'description'
  | 'attachments'
> {
  /** Where the contract itself stands, from signed to done. */
  state: number
}
type Sent = (typeof contractBodies)['addcontract']['_output']

/** The contract of a project. `isWaiting` tells whether a change of any kind of record waits. */
export const serveContracts = (
  { office, serve }: FeatureContext,
  projects: Projects,
  isWaiting: (type: number, id: number) => boolean,
) => {
  const { files } = office
  const contracts = managed<Contract>(office, projects, {
    name: 'pm contract',
    filters: ['state', 'name'],
    title: '合同',
    notice: 'CONTRACTAPPROVAL',
    role: roles.contract,
    only: ['isContractExist', '当前项目已存在合同信息！'],
    about: ({ name, startDate, endDate }) => ({ name, ...asMs({ startDate, endDate }, 'startDate', 'endDate') }),
    aboutChange: ({ name }, proposal) => ({
      name,
      changeUserName: office.staff.nameOf(proposal.userId),
      changeCreatTime: Date.parse(proposal.createTime),
    }),
  })
  const wordsOf = ({
    state,
    attachments,
    name,
    pmContractType,
    signedByPartyA,
    signedByPartyB,
    amount,
    description,
  }: Contract) => ({
    name,
    pmContractType,
    signedByPartyA,
    signedByPartyB,
    amount,
    description,
    status: state,
    attachments,
  })
  const shown = (record: Kept<Contract>, userId: UserId) => ({
    ...contracts.base(record, userId),
    ...wordsOf(record),
    startDate: midnight(record.startDate),
    endDate: midnight(record.endDate),
  })
  const snapshot = (contract: Contract) => ({
    ...wordsOf(contract),
    ...asMs(contract, 'startDate', 'endDate'),
    attachmentDtos: contract.attachments,
  })

  const contractOf = (
    {
      attachmentDtos,
      status,
      pmContractType = 0,
      amount,
      name,
      signedByPartyA,
      signedByPartyB,
      startDate,
      endDate,
      description,
    }: Sent,
    userId: UserId,
    known?: Contract,
  ): Contract => {
    if (!contractTypes.some(({ value }) => value === pmContractType)) refuse('请选择业务分类！')
    if (startDate >= endDate) refuse('开始时间应小于结束时间！')
    if (amount?.startsWith('-')) refuse('请输入正确的金额')
    if (!attachmentDtos.length) refuse('请上传合同图片或合同文件！')
    return {
      name,
      pmContractType,
      signedByPartyA,
      signedByPartyB,
      startDate,
      endDate,
      description,
      amount: amount ?? refuse('请输入合同金额！'),
      state: known ? (status ?? known.state) : 0,
      attachments: files.taken(attachmentDtos, userId, known?.attachments),
    }
  }

  serve(pmContractApi, contractBodies, {
    getcontracttype: () => contractTypes,
    contractcheck: asked => contracts.check(asked, asked.params.id),
    getcontractlist(asked) {
      // Here the status is the contract's own.
      const { status, ...query } = asked.query
      return contracts.list(
        { ...asked, query },
        record => shown(record, asked.user.id),
        status.length ? { state: status } : {},
      )
    },
    getcontractdetail: asked => shown(contracts.open(asked, asked.params.id), asked.user.id),
    addcontract(asked) {
      contracts.file(asked, asked.body.pmProjectId, contractOf(asked.body, asked.user.id))
      return done('提交成功')
    },
    passcontract: decideWith(contracts.chain, passed),
    rejectcontract: decideWith(contracts.chain, rejected),

    changeapproval: ({ query }) => isWaiting(query.pmObjectType ?? 0, query.pmObjectId),
    changecontract(asked) {
      const record = contracts.open(asked, asked.params.id)
      const project = contracts.projectOf(record)
      const contract = contractOf(asked.body, asked.user.id, record)
      contracts.propose(asked, record.id, {
        content: {
          ...snapshot(contract),
          pmProjectId: project.id,
          projectId: 1,
          projectType: project.projectType,
          projectName: project.name,
        },
        proposed: contract,
        revision: asked.body.revision,
      })
      return done('提交成功')
    },
    changecontractlist: contracts.changeList,
    contractchangedetail: asked => contracts.changeRow(contracts.change(asked, asked.params.id), asked.user.id),
    passchangecontract: decideWith(contracts.changes, passed),
    rejectchangecontract: decideWith(contracts.changes, rejected),
    changehistorylist: asked => contracts.versions(contracts.open(asked, asked.params.id), snapshot),
  })
  return contracts
}
