import { codes } from '~/app/features/projects/pagePurposes'
import type { Envelope } from '~/model/api/service'
import { applications } from '~/model/rules/applicationForms'
import { formatDate } from '~/model/rules/dates'
import { unanswered } from '~/model/rules/meetingStates'

type Row = Record<string, unknown> & { id: number }
type Query = Record<string, unknown>
type Opening = () => Promise<Query>
interface Asks {
  get(path: string, query?: Query): Promise<Envelope<unknown>>
  organization: number
  /** Opens them for the second record of each kind, where there is one. */
  isOther?: boolean
  /** Opens them in every way, each of which shows another form. */
  isEachForm?: boolean
}

/**
 * What each page of the app is opened with, made of the office's own records as the pages before it hand them on.
 * A path without an opening isn't tried, and says why.
 */
export const openingsOf = ({ get, organization, isOther = false, isEachForm = false }: Asks) => {
  const known = new Map<string, Promise<unknown>>()
  const data = (path: string, query?: Query) => {
    const key = `${path} ${JSON.stringify(query)}`
    if (!known.has(key))
      known.set(
        key,
        get(path, query).then(reply => reply.data),
      )
    return known.get(key)!
  }
  const rows = async (path: string, query?: Query) => {
    const found = (await data(path, query)) as Row[] | { records?: Row[] } | null
    return Array.isArray(found) ? found : (found?.records ?? [])
  }
  const one = async (path: string, query?: Query, is: (row: Row) => unknown = () => true) => {
    const [first, second] = (await rows(path, query)).filter(is)
    const found = (isOther && second) || first
    if (!found) throw new Error(`the demo has nothing at ${path}`)
    return found
  }
  /** For pages that take the record's id, or the whole record. */
  const id =
    (path: string, more: Query = {}, query?: Query) =>
    async () => ({ id: (await one(path, query)).id, ...more })
  const whole =
    (path: string, more: Query = {}, query?: Query, key = 'data') =>
    async () => ({ [key]: await one(path, query), ...more })
  const bare = () => Promise.resolve({})
  const having = (query: Query) => () => Promise.resolve(query)

  const day = (days = 0) => formatDate(new Date(Date.now() + days * 86_400_000))
  const [today, month] = [day(), day().slice(0, 7)]
  /** Some days of it were worked, whatever day it is. */
  const recently = { startDate: `${day(-14)} 00:00:00`, endDate: `${today} 23:59:59` }
  const party = { partyBuildingType: 1 }
  const disk = { diskType: 1 }
  const levels = (name: unknown) => [
    { num: 0, name: '微盘空间' },
    { num: 1, name },
  ]
  const picture = '/static/other/cangku.png'

  const colleague = () => one('employee/list', {}, ({ name }) => name !== '周明')
  const department = () =>
    one(`address/book/list/tree/${organization}`, {}, ({ children }) =>
      (children as Row[] | undefined)?.some(({ type }) => type === 4),
    )
  const person = async () => ((await department()).children as Row[]).find(({ type }) => type === 4)!
  const chat = async () => ({ type: '0', target: (await colleague()).imId, line: '0' })
  const place = async () => ({ title: (await department()).name, id: (await department()).id })
  const rule =
    (clockType: number) =>
    async (more: Query = {}) => ({
      id: (await one('clock/rule/list', { clockType }, row => row.clockType === clockType)).id,
      ruleType: clockType,
      ...more,
    })
  const [fixed, shifts] = [rule(1), rule(3)]
  const ofRule = async (path: string, query: { id: number; ruleType: number }) =>
    rows(path, { ruleId: query.id, clockType: query.ruleType })
  const device = async () => {
    const { basicDataJSON, deviceType } = await one('device/screen/list/detail', { deviceTypes: 1, agreementType: 1 })
    return { data: { ...(basicDataJSON as object), deviceType } }
  }
  const walk = async () => {
    const taskId = (await one('py/inspect-tasks/user/my-tasks')).id
    return { data: await one(`py/inspect-tasks/user/tasks/${taskId}/points`), taskId }
  }
  const form = whole('form/template/list/me', party, { formType: 1, type: 1, ...party })
  const training = () => one('py/trainings/admin', party)
  const employee = async () => ({ ...(await colleague()), clockUserId: (await colleague()).userId })
  /** A version, as the history hands it out. */
  const versionOf = (record: object) => ({ ...record, content: JSON.stringify(record), version: 1 })
  const versions = (path: string) => async () => {
    const record = (await data(`${path}/detail/${(await one(`${path}/list`)).id}`)) as object
    return { historylist: [versionOf(record)], newdata: record, Index: 0, companydata: versionOf(record) }
  }
  const plan = async () => (await data(`pm/progress/${(await one('pm/progress/list')).id}/detail`)) as Row
  const template = () => one('report/template/list')
  const period = async () => ({
    id: (await template()).id,
    detail: await one('statistics/report/type/list', { templateId: (await template()).id }),
  })
  const newApplication = ({ name, type, category }: (typeof applications)[number]) =>
    having({ item: { name, applicationType: type, jobCategory: category } })
  const application = (query?: Query) => async () => {
    const {
      id,
      applicationId = id,
      auditProcess,
      jobCategory,
      applicationType,
    } = await one('application/audit/list/me', query)
    return {
      applicationId,
      auditId: (auditProcess as Row | undefined)?.id,
      jobCategory,
      applicationType,
      isApprover: 1,
      OrganizingId: organization,
      projectId: 1,
    }
  }

  const tab = 'is a tab, where the app begins'

  const packages: Record<string, Record<string, string | Opening | Opening[]>> = {
    '/pages/': {
      'login/login': 'logs in',
      'login/blank': 'leads on at once',
      'index/index': tab,
      'work/work': tab,
      'my/my': tab,
      'addressList/addressList': tab,
      'project/project': tab,
      'index/noticeDetails': bare,
      'conversation/ConversationPage': 'messages have no line here',
      'conversation/SingleConversationInfoPage': chat,
      'conversation/message/CompositeMessagePage': 'shows what the chat hands on',
      'conversation/message/forward/ForwardMessagePage': 'shows what the chat hands on',
      'conversation/GroupConversationInfoPage': 'messages have no line here',
      'conversation/GroupPeopleAll': 'messages have no line here',
      'voip/Single': 'is a call',
      'voip/Multi': 'is a call',
      'search/SearchPortalPage': bare,
      'search/SearchConversationMessagePage': 'shows what the chat hands on',
      'contact/UserDetailPage': async () => ({ uid: (await colleague()).imId }),
      'misc/WebViewPage': having({ url: picture }),
      'work/webviewUrl': having({ url: picture }),
      'misc/PreviewVideoPage': having({ url: picture }),
      'misc/UpdatePage': 'closes where the office offers nothing newer',
      'misc/DocumentPage': 'shows what was downloaded',
      'pick/PickUserPage': 'answers the page before',
      'pick/PickSingleUserPage': 'answers the page before',
      'EquipmentIntegration/index': having({ data: JSON.stringify({ name: '智慧空调' }) }),
      'EquipmentIntegration/LayOut': bare,
      'EquipmentIntegration/AddArea': bare,
      'EquipmentIntegration/AddRule': device,
      'EquipmentIntegration/ReviseGear': device,
      'EquipmentIntegration/plantdetail': whole('device/screen/list/detail', {}, { deviceTypes: 1, agreementType: 1 }),
      'EquipmentIntegration/PlantList': id('device/group/list'),
      'EquipmentIntegration/areaList': id('device/group/list'),
      'EquipmentIntegration/AddPlant': id('device/group/list'),
      'EquipmentIntegration/sameTypeList': having({ sameTypeList: { value: 1, name: '热力', allname: '智慧热力' } }),
      'EquipmentIntegration/components/videobox/index/index': 'is a film',
      'EquipmentIntegration/components/videobox/videobox': 'is a film',
    },
    '/subpkg1/pages/': {
      'faceCheck/index': bare,
      'inspection/index': bare,
      'inspection/ordinary/index': having({ name: '巡检' }),
      'inspection/pointManagement/index': bare,
      'inspection/pointManagement/addpoint': [whole('py/points/admin', { isput: 1 }), bare],
      'inspection/lineManagement/index': bare,
      'inspection/lineManagement/addline': [whole('py/routes/admin', { isput: 1 }), bare],
      'inspection/inspectionTask/index': bare,
      'inspection/inspectionTask/addtask': [whole('py/inspect-tasks/admin', { isput: 1 }), bare],
      'inspection/inspectionRecord/index': bare,
      'inspection/malfunctionrRepair/index': bare,
      'inspection/malfunctionrRepair/malfunctionDetail': whole('py/inspect-faults'),
      'inspection/malfunctionrRepair/maintenanceDetail': 'the demo has repaired nothing',
      'inspection/ordinary/pointList': whole('py/inspect-tasks/user/my-tasks'),
      'inspection/ordinary/pointCopyList': whole('py/inspect-logs/admin'),
      'inspection/ordinary/setting': walk,
      'inspection/ordinary/patrol': walk,
      'inspection/ordinary/malfunction': walk,
      'inspection/ordinary/patrolRecord': walk,
      'inspection/ordinary/patrolDetail': async () => ({
        data: await one(`py/inspect-tasks/user/tasks/${(await walk()).taskId}/points/history`),
      }),
      'inspection/ordinary/taskRecord': async () => ({
        ...(await walk()),
        taskId: (await one('py/inspect-logs/admin')).taskId,
        count: 1,
      }),
      'inspection/ordinary/maintenance': whole('py/inspect-faults'),
      'previewFile/preViewVideo': having({ data: { url: picture } }),
      'previewFile/downLoadFile': 'shows what was downloaded',
      'Partybuilding/index': having({ name: '党建' }),
      'Partybuilding/laborUnion/index': bare,
      'Partybuilding/disciplineInspection/index': bare,
      'Partybuilding/partyCommittee/index': having({ type: 1 }),
      'Partybuilding/partyCommittee/addForm': having(party),
      'Partybuilding/partyCommittee/statisticsDetail': form,
      'Partybuilding/partyCommittee/putForm': form,
      'Partybuilding/partyCommittee/formRecordList': form,
      'Partybuilding/partyCommittee/FillinForm': form,
      'Partybuilding/partyCommittee/permissionManagement': id(
        'form/template/list/me',
        {},
        { formType: 1, type: 1, ...party },
      ),
      'Partybuilding/partyCommittee/formRecordDetail': 'shows what somebody has filled in',
      'Partybuilding/courseStudy/index': having({ type: 1 }),
      'Partybuilding/courseStudy/linkCourses': having({ type: 1, name: '链接课程' }),
      'Partybuilding/courseStudy/coursesList': async () => ({ data: await training() }),
      'Partybuilding/courseStudy/localCourses': async () => {
        const taskobj = await training()
        const course = await one(`py/trainings/user/${taskobj.id}/courses`)
        const currentChapter = await one(`py/trainings/user/courses/${course.id}/chapters`, { trainingId: taskobj.id })
        return { taskobj, data: course, currentChapter, currentPlayback: (currentChapter.sections as Row[])[0] }
      },
      'Partybuilding/curriculumManagement/index': bare,
      'Partybuilding/curriculumSystem/index': bare,
      'Partybuilding/curriculumSystem/detail': bare,
      'Partybuilding/establishCourse/index': having({ type: 1 }),
      'Partybuilding/establishCourse/addEstablishCourse': [
        whole('py/courses/admin/courses', { type: 1, isput: 1 }, party),
        having({ type: 1 }),
      ],
      'Partybuilding/establishCourse/addChapter': id('py/courses/admin/courses', { type: 1 }, party),
      'Partybuilding/establishTraining/index': having({ type: 1 }),
      'Partybuilding/establishTraining/statistics': async () => ({ data: await training() }),
      'Partybuilding/establishTraining/addestablishTraining': [
        async () => ({
          modelType: 1,
          isput: 1,
          data: await training(),
        }),
        having({ modelType: 1 }),
      ],
      'Partybuilding/learningResources/index': having({ type: 1 }),
      'Partybuilding/learningResources/addlearningResources': [
        whole('py/resources/admin', { ...party, isput: 1 }, party),
        having(party),
      ],
      'Partybuilding/fileStorage/mySpace': async () => ({
        data: await one('cloud/disk/list/me', { ...disk, spaceType: 1, partyBuildingType: -1 }),
        navList: levels('我的空间'),
      }),
      'Partybuilding/fileStorage/index': async () => ({
        data: await one('cloud/disk/list/member/me', disk),
        type: 5,
        navList: levels((await one('cloud/disk/list/member/me', disk)).name),
      }),
      'Partybuilding/fileStorage/childFile': async () => ({
        data: await one('cloud/disk/list/member/me', disk),
        type: 1,
        navList: levels('文件'),
      }),
      'Partybuilding/fileStorage/partyBuildingFile': async () => ({
        data: await one('cloud/disk/list', disk),
        type: 1,
        navList: levels('文件存储'),
      }),
      'Partybuilding/fileStorage/uploadFile': having({ uploadType: 5, id: -1 }),
      'Partybuilding/fileStorage/permissionManagement': id('cloud/disk/file/list/member/me', { peopleType: 1 }),
      'microdisk/index': bare,
      'microdisk/micSpaceSearch': having({ searchType: 1 }),
      'microdisk/micSearch': whole('cloud/disk/list/member/me', {}, disk, 'spaceData'),
      'microdisk/micDetail': whole('cloud/disk/list/member/me', { micDetailType: 1 }, disk),
      'microdisk/imgaeLibrary': whole('cloud/disk/list/member/me', { imgaeLibraryType: 2 }, disk),
      'microdisk/micPeople': id('cloud/disk/list/member/me', { micPermission: 1 }, disk),
      'microdisk/shareDetail': whole('cloud/disk/file/share/list/me', {}, undefined, 'fileObj'),
      'clockIn/clockIn': bare,
      'clockIn/applyFor': bare,
      'clockIn/statistics': bare,
      'clockIn/management': bare,
      'statisticsExl/index': having({ type: 1 }),
      'monthlyReport/monthlyReport': having({ type: 1, timeStr: month, clockType: 1 }),
      'monthlyReport/myReport': bare,
      'applyFor/applyFor': applications.map(newApplication),
      'applyFor/contacts': having({ type: 1 }),
      'clockRule/clockRule': bare,
      'clockRule/setclockRule': async () => ({ type: 'put', id: (await fixed()).id }),
    },
    '/subpkg2/pages/': {
      'addressBook/addpeople': place,
      'addressBook/peopleDetail': async () => ({ detail: await person() }),
      'addressBook/inviteOrganization': bare,
      'addressBook/inviteDepartment': async () => ({
        title: (await department()).name,
        data: (await department()).children,
      }),
      'addressBook/deldepartment': async () => ({ count: 1, ...(await place()) }),
      'clock/clock': having({ type: 'people' }),
      'clock/ruleList': bare,
      'clock/gout/gout': bare,
      'clock/working': bare,
      'clock/workingPeriod': bare,
      'clock/location': fixed,
      'clock/overtime': fixed,
      'clock/Holidays': fixed,
      'clock/selectWork': fixed,
      'clock/leave': fixed,
      'clock/manySet': fixed,
      'clock/timeList': fixed,
      'clock/timeDetail': async () => {
        const list = await ofRule('rule/clock/shift/list', await fixed())
        return fixed({ list, data: list[0], putIndex: 0 })
      },
      'clock/timeFrame': async () => ({
        data: (await ofRule('rule/clock/shift/list', await fixed()))[0].clockShiftTimeIntervals,
      }),
      'clock/addHolidays': () => fixed({ title: '添加不用打卡的日期', list: [] }),
      'clock/shift/index': shifts,
      'clock/shift/shiftList': shifts,
      'clock/shift/shiftCycleList': shifts,
      'clock/shift/shiftArrangement': shifts,
      'clock/shift/setShift': async () => {
        const list = await ofRule('rule/clock/shift/list', await shifts())
        return shifts({ list, data: list[0], putIndex: 0 })
      },
      'clock/shift/setCycle': async () =>
        shifts({ data: (await ofRule('rule/clock/shift/cycle/list', await shifts()))[0] }),
      'clock/shift/shiftFrame': async () => ({
        data: (await ofRule('rule/clock/shift/list', await shifts()))[0].clockShiftTimeIntervals,
      }),
      'notify/notifyList': having({ typeCode: 'APPROVAL', name: '审批' }),
      'directory/directory': bare,
    },
    '/subpkg3/pages/': {
      'agreement/agreement': bare,
      'statistics/statistics': having({ type: 1, date: month, isTeam: 1, selectType: 0 }),
      'statistics/clockDetail': async () => ({
        item: (
          (await one('attendance/area/me', recently, row => (row.attendanceDetails as Row[]).length))
            .attendanceDetails as Row[]
        )[0],
        id: 1,
        type: 'true',
      }),
      'statistics/statisticsDay': async () => ({ userInfo: await employee(), date: today, clockType: 1 }),
      'statistics/statisticsMonth': async () => ({ userInfo: await employee(), date: month, clockType: 1 }),
    },
    '/subpkgProject/pages/': {
      'projectManagement/projectManagement': bare,
      'projectManagement/projectEstablish': bare,
      'projectManagement/projectAllDetail': [
        id('pm/project/list', { type: 2, isApprove: 1 }),
        id('pm/project/list', { type: 2, isApprove: codes.project.change }),
      ],
      'projectManagement/projectChangeDetail': 'the demo has changed no project',
      'selectPeople/selectPeople': having({ type: 1 }),
      'selectPeople/seleceOrganization': having({ type: 1 }),
      'selectPeople/selectAll': having({ type: 1, newType: 1 }),
      'schedule/schedule': bare,
      'schedule/scheduleFillIn': [id('pm/progress/list', { type: 2 }), having({ type: codes.baseline.new })],
      'schedule/scheduleReport': [id('pm/progress/report/list', { isAuditUser: 1, type: 2 }), bare],
      'schedule/scheduleComparison': async () => ({
        newdata: await plan(),
        olddata: versionOf(await plan()),
        version: 1,
      }),
      'schedule/scheduleChangeDetail': 'the demo has changed no plan',
      'personnelManagement/personnelManagement': bare,
      'personnelManagement/personnelDeclare': [id('pm/member/list', { type: 2 }), having({ type: codes.members.new })],
      'personnelManagement/personnelDeclareDetail': 'the demo has changed no group',
      'archivesManagement/archivesManagement': bare,
      'archivesManagement/download': bare,
      'archivesManagement/detail': [
        id('pm/archives/list', { type: 3 }),
        bare,
        id('pm/archives/list', { type: codes.archive.change }),
      ],
      'archivesManagement/detailChange': 'the demo has changed no archive',
      'archivesManagement/fileList': async () => {
        const { id, pmProjectId, projectName } = await one('pm/archives/list')
        return {
          id,
          pmProjectId,
          pmProjectName: projectName,
          isAuditUser: 0,
          isApplicationUser: 1,
          auditResult: 1,
          type: 1,
        }
      },
    },
    '/subpkgProject2/pages/': {
      'ContractManagement/ContractManagement': bare,
      'ContractManagement/ContractApprove': [
        id('pm/contract/list', { type: 2, isApprove: 1 }),
        having({ type: 4, isApprove: codes.contract.new }),
        id('pm/contract/list', { type: 2, isApprove: codes.contract.change }),
      ],
      'ContractManagement/ContractHistory': 'the demo has changed no contract',
      'ContractManagement/HistoricalEdition': versions('pm/contract'),
      'FinanceManagement/FinanceManagement': bare,
      'FinanceManagement/FinanceApprove': [
        id('pm/financial/list', { type: 2 }),
        having({ type: codes.plan.new }),
        id('pm/financial/list', { type: codes.plan.change }),
      ],
      'FinanceManagement/FinanceReport': having({ type: 1 }),
      'FinanceManagement/FinanceChange': 'the demo has changed no budget',
      'FinanceManagement/HistoricalEdition': versions('pm/financial'),
      'LogManagement/LogManagement': bare,
      'LogManagement/analysis': bare,
      'LogManagement/LogApprove': [id('pm/daily/record/list', { type: 2 }), having({ type: codes.log.new })],
      'LogManagement/performanceDetail': having({ type: 1, id: -1 }),
      'LogManagement/performanceList': async () => ({
        id: (await one('pm/daily/record/list')).id,
        projectId: (await one('pm/daily/record/list')).pmProjectId,
      }),
      'LogManagement/performanceProjectList': async () => ({ id: (await one('pm/daily/record/list')).pmProjectId }),
      'RiskManagement/RiskManagement': bare,
      'RiskManagement/RiskApprove': [id('pm/risk/list', { type: 2 }), having({ type: codes.risk.new })],
      'RiskManagement/RiskChange': [
        id('pm/risk/assign/list', { type: 2 }),
        id('pm/risk/assign/list', { type: codes.assignment.change }),
      ],
      'RiskManagement/RiskHistory': async () => ({ id: (await one('pm/risk/assign/list')).riskId }),
      'ProgramManagement/ProgramManagement': bare,
    },
    '/subpkgApprove/pages/': {
      'exaMine/exaMine': bare,
      'exaMine/exaMineDetail': [application(), application({ result: '0,3' })],
      'writeOff/index': bare,
      'writeOff/administratorIndex': bare,
      'writeOff/addMaterials': bare,
      'writeOff/distribution': bare,
      'writeOff/recordList': having({ type: 1 }),
      'writeOff/InboundAndOutbound': having({ type: 1 }),
      'writeOff/detail': whole('material/distribute/list'),
      'writeOff/administratorDetail': async () => ({ code: (await one('material/distribute/list')).code }),
      'writeOff/putMaterials': whole('material/list'),
      'selectPeople/selectPeople': having({ type: 1 }),
      'selectPeople/seleceOrganization': having({ type: 1, isReport: 0, isShowCheck: false, ismeet: false }),
      'selectPeople/selectAll': having({ type: 1, newType: 1 }),
      'report/report': bare,
      'report/reportRule': async () => ({ id: (await template()).id }),
      'report/reportWay': async () => ({
        id: (await template()).id,
        templateRules: (await template()).templateRules ?? [],
      }),
      'report/reportWrite': async () => ({ id: (await template()).id, title: (await template()).name }),
      'report/reportDetail': async () => {
        const [{ id: reportId, organizationId, projectId, reportTemplateId }] = (await one('report/list/me'))
          .reports as Row[]
        return { reportId, isReport: 1, organizationId, projectId, reportTemplateId }
      },
      'report/statisticsList': async () => ({
        id: (await template()).id,
        type: '1',
        isNext: '0',
        data: await template(),
      }),
      'report/statisticsDetail': period,
      'report/repetition': period,
      'report/sold': having({ filter: { startTime: `${month}-01 00:00:00`, endTime: `${today} 23:59:59` } }),
    },
    '/subpkgRoomClient/pages/': {
      'boardroom/boardroom': bare,
      'boardroom/managermeet': bare,
      'boardroom/myschedule': bare,
      'boardroom/openvideo': having({ url: JSON.stringify(picture) }),
      'boardroom/creatmeet': [whole('meeting/room', { isput: true }, undefined, 'itemmeet'), bare],
      'boardroom/meetdetail': async () => ({
        id: (await one('meeting/room')).id,
        name: (await one('meeting/room')).name,
        dates: today,
        today: Date.parse(today),
        ismeet: true,
      }),
      'boardroom/roomschedule': async () => ({
        data: {
          roomId: (await one('meeting/room/schedule/list')).id,
          name: (await one('meeting/room')).name,
          date: day(1),
          starttime: '15:00',
          endtime: '16:00',
          schedule: true,
        },
      }),
      'boardroom/scheduledetail': id('meeting/room/schedule/list', { typeCode: 'ITINERARY' }),
      'boardroom/peopledetail': id('meeting/room/schedule/list', { typeCode: 'ITINERARY' }),
      'customerContact/customerContact': bare,
      'customerContact/myclient': bare,
      'customerContact/addclient': [whole('custom/own/list', {}, undefined, 'custom'), bare],
      'resignInheritance/resignInheritance': bare,
      'resignInheritance/ClientAssignment': having({ allocatenum: 0, OrganizingId: organization }),
      'resignInheritance/SelectOrganize': bare,
      'resignInheritance/AllocationRecords': bare,
      'resignInheritance/InheritDetail': bare,
      'managerIdcard/IdcardList': bare,
      'managerIdcard/IdcardDetail': 'the demo has nobody to verify',
      'managerOrganize/OrganizeList': bare,
      'datacenter/datacenter': bare,
      'datacenter/moreData': having({ organizeid: organization, startTime: `${month}-01`, endTime: today }),
      'invitmeet/invitmeetList': bare,
      'invitmeet/invitedAll': bare,
      'invitmeet/invitmeet': [
        id('meeting/invitation/join', { isDetail: 1, type: 1 }),
        async () => ({
          isDetail: 1,
          type: 1,
          id: (await one('meeting/invitation/join', {}, row => row.invitationUserStatus === unanswered)).id,
        }),
        bare,
      ],
      'RoleAllocation/RoleAllocation': bare,
    },
    '/subpkg/pages/': {
      'excel/excel': bare,
      'setup/setup': bare,
      'learnGarden/learnGarden': bare,
      'notice/notice': bare,
      'notice/announce': bare,
      'notice/opendocument': bare,
      'notice/noticedetail': id('release/bulletin/list'),
      'userInfo/userInfo': bare,
      'userInfo/putuserinfo': having({ type: 2 }),
      'userInfo/middle': having({ type: 'education' }),
      'uploadCard/uploadCard': bare,
      'personnel/personnel': bare,
      'personnel/payroll': bare,
      'personnel/holiday': bare,
      'personnel/become': bare,
      'personnel/payrollpeople': bare,
      'personnel/vacationManage': bare,
      'personnel/payrolldetail': id('person/wages/own/list'),
      'personnel/rosterdetail': having({ code: 0 }),
      'personnel/Onboarding': having({ boardcode: 1 }),
      'personnel/addpayroll': async () => ({ userId: (await colleague()).userId, name: (await colleague()).name }),
      'personnel/vacationholidayManage': whole('leave/member/list'),
      'institutional/institutional': bare,
      'institutional/selectCompany': bare,
      'addressBook/addressBook': async () => ({ ...(await place()), isreson: true }),
      'addressBook/crossInstitution': whole('organization/own/list'),
      'addressBook/InviteMembers': place,
      'addressBook/setRespon': place,
      'manage/manage': bare,
      'adminset/adminset': bare,
      'adminset/list': bare,
      'adminset/addinstitutional': [whole('organization/own/list', { type: 'put' }), having({ type: 'add' })],
    },
  }
  return Object.entries(packages).flatMap(([root, pages]) =>
    Object.entries(pages).flatMap(([name, openings]) =>
      [openings]
        .flat()
        .slice(0, isEachForm ? undefined : 1)
        .map((opening): [string, string | Opening] => [root + name, opening]),
    ),
  )
}
