import type { diskBodies } from '~/model/bodies/disk'
import type { formBodies } from '~/model/bodies/forms'
import type { CloudDisk, CloudDiskFile, CloudDiskShare, CloudDiskShareDetail } from '~/model/records/disk'
import type { FormMember, FormRecord, FormStatistics, FormTemplate } from '~/model/records/forms'
import { type Page, service } from './service'

interface Replies {
  getSpaceDetail: CloudDisk
  getSpaceList: Page<CloudDisk>
  getSpaceListParty: Page<CloudDisk>
  getSpaceListMe: Page<CloudDisk>
  getSpaceFileListMe: Page<CloudDiskFile>
  getSpaceFileListParty: Page<CloudDiskFile>
  getSpaceFileListMeOwner: Page<CloudDiskFile>
  getSpaceFileDetail: CloudDiskFile
  getfileShareListMe: Page<CloudDiskShare>
  getfileShareListMemberMe: Page<CloudDiskShare>
  getfileShareMeDateil: CloudDiskShareDetail
  getFormTemplate: Page<FormTemplate>
  getFormTemplateMember: Page<FormTemplate>
  getFormMember: FormMember[]
  getStatisticsDetail: FormStatistics
  getRecordListHistory: Page<FormRecord>
}

/** Spaces, files and shares; form templates and records. */
export const cloudDiskApi = service<Replies, typeof diskBodies & typeof formBodies>()('', {
  createShareSpace: 'POST cloud/disk body',
  putShareSpace: 'PUT cloud/disk/{id} body',
  delShareSpace: 'DELETE cloud/disk/{id}',
  getSpaceDetail: 'GET cloud/disk/detail/{id}',
  membereExit: 'GET cloud/disk/{id}/member/exit',
  setSpaceMember: 'PUT cloud/disk/{id}/member body',
  getSpaceList: 'GET cloud/disk/list/member/me ?',
  getSpaceListParty: 'GET cloud/disk/list ?',
  getSpaceListMe: 'GET cloud/disk/list/me ?',
  addSpaceFile: 'POST cloud/disk/file body',
  getSpaceFileListMe: 'GET cloud/disk/file/list/member/me ?',
  getSpaceFileListParty: 'GET cloud/disk/file/list ?',
  getSpaceFileListMeOwner: 'GET cloud/disk/file/list/owner/me ?',
  putSpaceFile: 'PUT cloud/disk/file/{id} body',
  setSpaceFileMember: 'PUT cloud/disk/file/{id}/member body',
  getSpaceFileDetail: 'GET cloud/disk/file/detail/{id}',
  delSpaceFile: 'DELETE cloud/disk/file/{id}',
  delSpaceFileALL: 'DELETE cloud/disk/file/batch body',
  fileShare: 'POST cloud/disk/file/share body',
  getfileShareListMe: 'GET cloud/disk/file/share/list/me ?',
  getfileShareListMemberMe: 'GET cloud/disk/file/share/list/member/me ?',
  getfileShareMeDateil: 'GET cloud/disk/file/share/{id}/detail',
  readfileShare: 'PUT cloud/disk/file/share/{id}/member/me/Read',
  cancelfileShare: 'PUT cloud/disk/file/share/{id}/cancel',
  addFormTemplate: 'POST form/template body',
  putFormTemplate: 'PUT form/template/{id} body',
  delFormTemplate: 'DELETE form/template/{id} body',
  getFormTemplate: 'GET form/template/list/me ?',
  getFormTemplateMember: 'GET form/template/list/member/me ?',
  putFormTemplateMember: 'PUT form/template/{id}/member body',
  getFormMember: 'GET form/template/{id}/member',
  getStatisticsDetail: 'GET form/template/{id}/detail ?',
  remind: 'PUT form/template/{id}/remind body',
  addFormRecord: 'POST form/record body',
  putFormRecord: 'PUT form/record/{id} body',
  delFormRecord: 'DELETE form/record/{id} body',
  getRecordList: 'GET form/record/list ?',
  getRecordListHistory: 'GET form/record/list/history ?',
})
