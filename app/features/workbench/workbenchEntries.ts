import { aiToolUrl, pictureUrl } from '~/app/common/buildSettings'
import { type Address, type Addresses, openPage } from '~/app/frame/pages'

export interface PortalEntry {
  /** The entry's key: it selects the page. */
  value: string
  img: string
  name: string
  /** Only holders of one of these see it. */
  roles: string[]
}

const office = pictureUrl
const entry = (value: string, name: string, img: string, ...roles: string[]): PortalEntry => ({
  value,
  name,
  img: office + img,
  roles,
})
const equipment = (value: string, name: string) => entry(value, name, `image/equipmenticon/${value}.png`)

export const sections: { title: string; entries: PortalEntry[] }[] = [
  {
    title: '客户联系与管理',
    entries: [
      entry('customerContact', '客户联系', 'entranceIcon/kehulianxi.png'),
      entry('resignInheritance', '离职继承', 'entranceIcon/lizhijicheng.png'),
    ],
  },
  {
    title: '内部管理',
    entries: [
      entry('clockIn', '打卡', 'entranceIcon/daka.png'),
      entry('exaMine', '审批', 'entranceIcon/shenpi.png'),
      entry('report', '汇报', 'entranceIcon/huibao.png'),
      entry('notice', '公告', 'entranceIcon/gonggao.png'),
      entry('personnel', '人事助手', 'entranceIcon/renshi.png'),
      entry('boardroom', '会议室', 'entranceIcon/hys.png'),
      entry('invitmeetList', '会议邀请', 'entranceIcon/huiyiyaoqing.png'),
      entry('inspection', '巡检', 'other/xunjian.png'),
      entry('faultReportingAndRepair', '故障报修', 'other/guzhangbaoxiu.png'),
      entry('Writeoff', '物品核销', 'other/hexiao.png'),
      entry('inspectionAdmin', '巡检管理', 'other/xjguanli.png', 'ROLE_OPERATION_MANAGER'),
      entry('Warehouse', '物品管理', 'other/cangku.png', 'ROLE_LOGISTICS_SUPEWRVISOR_MANAGER'),
      entry('ProgramManagement', '项目管理', 'entranceIcon/xiangmuguanli.png'),
      entry('RoleAllocation', '职能分配', 'entranceIcon/zhineng.png', 'ROLE_ORGANIZATION_MANAGER'),
      entry(
        'datacenter',
        '数据中心',
        'entranceIcon/shujuzhongxin.png',
        'ROLE_ORGANIZATION_MANAGER',
        'ROLE_GENERAL_MANAGER',
      ),
    ],
  },
  {
    title: '党建模块',
    entries: [
      entry('partyCommittee', '党建', 'image/partyBuilding/partyCommittee.png'),
      entry('disciplineInspection', '纪检', 'image/partyBuilding/disciplineInspection.png'),
      entry('laborUnion', '工会', 'image/partyBuilding/laborUnion.png'),
    ],
  },
  {
    title: '效率工具',
    entries: [
      entry('microdisk', '微盘', 'entranceIcon/datacenter.png'),
      entry('webTool', 'DeepSeek', 'other/deepseek.png'),
    ],
  },
  {
    title: '设备综合',
    entries: [
      equipment('SmartAirCondition', '智慧空调'),
      equipment('SmartHeat', '智慧热力'),
      equipment('SmartTemperatureControl', '智慧温控'),
      equipment('SmartPower', '智慧电力'),
      equipment('SmartPipeline', '智慧压力'),
      equipment('IntelligentFirefight', '智慧消防'),
      equipment('IntelligentMonitor', '智慧监控'),
      equipment('SmartAccessControl', '智慧门禁'),
      equipment('WaterLevel', '智慧水位'),
      equipment('SmartStop', '设备启停'),
    ],
  },
]

const party = '/subpkg1/pages/Partybuilding/index'

/** Pages that are told the name of their tool. */
type Named = { [A in Address]: { name: string } extends Addresses[A] ? A : never }[Address]
const pages: Record<string, Named> = {
  notice: '/subpkg/pages/notice/notice',
  personnel: '/subpkg/pages/personnel/personnel',
  customerContact: '/subpkgRoomClient/pages/customerContact/customerContact',
  resignInheritance: '/subpkgRoomClient/pages/resignInheritance/resignInheritance',
  boardroom: '/subpkgRoomClient/pages/boardroom/boardroom',
  datacenter: '/subpkgRoomClient/pages/datacenter/datacenter',
  RoleAllocation: '/subpkgRoomClient/pages/RoleAllocation/RoleAllocation',
  invitmeetList: '/subpkgRoomClient/pages/invitmeet/invitmeetList',
  clockIn: '/subpkg1/pages/clockIn/clockIn',
  microdisk: '/subpkg1/pages/microdisk/index',
  inspection: '/subpkg1/pages/inspection/ordinary/index',
  inspectionAdmin: '/subpkg1/pages/inspection/index',
  faultReportingAndRepair: '/subpkg1/pages/inspection/malfunctionrRepair/index',
  exaMine: '/subpkgApprove/pages/exaMine/exaMine',
  report: '/subpkgApprove/pages/report/report',
  ProgramManagement: '/subpkgProject2/pages/ProgramManagement/ProgramManagement',
  partyCommittee: party,
  disciplineInspection: party,
  laborUnion: party,
}

export const openEntry = ({ value, name, img }: PortalEntry) => {
  if (value === 'webTool') return openPage('/pages/work/webviewUrl', { url: aiToolUrl })
  if (img.includes('equipmenticon'))
    return openPage('/pages/EquipmentIntegration/index', { data: JSON.stringify({ name, img, value }) })
  if (value === 'Writeoff') return openPage('/subpkgApprove/pages/writeOff/index')
  if (value === 'Warehouse') return openPage('/subpkgApprove/pages/writeOff/administratorIndex')
  return openPage(pages[value], { name })
}
