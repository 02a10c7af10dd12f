import type { diskBodies } from '~/model/bodies/disk'
import type { formBodies } from '~/model/bodies/forms'
import type { CloudDisk, CloudDiskFile, CloudDiskShare, CloudDiskShareDetail } from '~/model/records/disk'
import type { FormMember, FormRecord, FormStatistics, FormTemplate } from '~/model/records/forms'
import { type Elsewhere, get, type Page, post, put, remove, service } from './service'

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
export const cloudDiskApi = service<
  Replies,
  typeof diskBodies & typeof formBodies & Elsewhere<'delFormTemplate' | 'putFormRecord' | 'delFormRecord'>
>()({
  createShareSpace: post('cloud/disk', 'body'),
  putShareSpace: put('cloud/disk/{id}', 'body'),
  delShareSpace: remove('cloud/disk/{id}'),
  getSpaceDetail: get('cloud/disk/detail/{id}'),
  membereExit: get('cloud/disk/{id}/member/exit'),
  setSpaceMember: put('cloud/disk/{id}/member', 'body'),
  getSpaceList: get('cloud/disk/list/member/me', 'query'),
  getSpaceListParty: get('cloud/disk/list', 'query'),
  getSpaceListMe: get('cloud/disk/list/me', 'query'),
  addSpaceFile: post('cloud/disk/file', 'body'),
  getSpaceFileListMe: get('cloud/disk/file/list/member/me', 'query'),
  getSpaceFileListParty: get('cloud/disk/file/list', 'query'),
  getSpaceFileListMeOwner: get('cloud/disk/file/list/owner/me', 'query'),
  putSpaceFile: put('cloud/disk/file/{id}', 'body'),
  setSpaceFileMember: put('cloud/disk/file/{id}/member', 'body'),
  getSpaceFileDetail: get('cloud/disk/file/detail/{id}'),
  delSpaceFile: remove('cloud/disk/file/{id}'),
  delSpaceFileALL: remove('cloud/disk/file/batch', 'body'),
  fileShare: post('cloud/disk/file/share', 'body'),
  getfileShareListMe: get('cloud/disk/file/share/list/me', 'query'),
  getfileShareListMemberMe: get('cloud/disk/file/share/list/member/me', 'query'),
  getfileShareMeDateil: get('cloud/disk/file/share/{id}/detail'),
  readfileShare: put('cloud/disk/file/share/{id}/member/me/Read'),
  cancelfileShare: put('cloud/disk/file/share/{id}/cancel'),
  addFormTemplate: post('form/template', 'body'),
  putFormTemplate: put('form/template/{id}', 'body'),
  delFormTemplate: remove('form/template/{id}', 'body'),
  getFormTemplate: get('form/template/list/me', 'query'),
  getFormTemplateMember: get('form/template/list/member/me', 'query'),
  putFormTemplateMember: put('form/template/{id}/member', 'body'),
  getFormMember: get('form/template/{id}/member'),
  getStatisticsDetail: get('form/template/{id}/detail', 'query'),
  remind: put('form/template/{id}/remind', 'body'),
  addFormRecord: post('form/record', 'body'),
  putFormRecord: put('form/record/{id}', 'body'),
  delFormRecord: remove('form/record/{id}', 'body'),
  getRecordList: get('form/record/list', 'query'),
  getRecordListHistory: get('form/record/list/history', 'query'),
})
