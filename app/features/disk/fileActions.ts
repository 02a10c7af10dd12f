import { cloudDiskApi } from '~/model/api'
import type { CloudDisk, CloudDiskFile } from '~/model/records/disk'
import { saveToPhone } from '~/app/common/openDocuments'
import { members } from '~/app/common/people/pickerPages'
import { showReply } from '~/app/common/showReply'
import { onePress } from '~/app/common/useSubmit'
import { ask, choose } from '~/app/frame/dialogs'
import { openPage } from '~/app/frame/pages'
import { storage } from '~/app/frame/storage'
import { uploadTypes } from './uploadTypes'

export type Action = '转发' | '下载' | '权限管理' | '重命名' | '移除'
/** For all who may read: who sees a file can keep a copy. */
const forFiles: Action[] = ['转发', '下载']

/** What the user may do with an entry, out of what the page offers. */
export const actionsOf = (sheet: Action[], { isDir, isOwner }: CloudDiskFile) =>
  sheet.filter(action => (forFiles.includes(action) ? isDir !== 1 : isOwner === 1))

/** What others have made nobody takes away at one tap. */
export const isOwn = ({ creatorId }: Partial<Pick<CloudDiskFile, 'creatorId'>>) =>
  creatorId === undefined || String(creatorId) === String(storage.get('userId'))

/** What has arrived lies in no folder before it is submitted: whoever goes back does that now, or gives it up. */
export const submitOrLeave = async (submit: () => unknown, leave: () => unknown) => {
  const at = await choose(['继续提交', '放弃上传'], '文件还未提交', '放弃上传')
  if (at >= 0) await [submit, leave][at]()
}

const question = ({ isDir }: CloudDiskFile) => ({
  title: '删除提醒',
  content: isDir === 1 ? '文件夹目录不为空是否进行删除' : '是否删除该文件？',
})

interface Place {
  sheet: Action[]
  space?: CloudDisk
  parentId?: number
  /** One's own goes at one tap. */
  isSure?: boolean
  /** The entry is gone. */
  removed(): unknown
}

/** The sheet of one entry: another one needn't wait until the list has come again. */
export const settle = async (entry: CloudDiskFile, { sheet, space, parentId, isSure, removed }: Place) => {
  const press = onePress()
  const { id, name, isDir, isEmpty } = entry
  const path = '/subpkg1/pages/Partybuilding/fileStorage/'
  const work: Record<Action, () => unknown> = {
    转发: () => openPage(members, { fileObj: entry }),
    下载: () => saveToPhone(entry),
    权限管理: () => openPage(`${path}permissionManagement`, { id, peopleType: 1 }),
    重命名: () =>
      openPage(`${path}uploadFile`, {
        projectName: name,
        projectId: id,
        parentId,
        id: space?.id ?? -1,
        uploadType: isDir === 1 ? uploadTypes.folder : uploadTypes.file,
      }),
    移除: () =>
      press(async () => {
        if (
          ((isSure && isOwn(entry)) || isEmpty === 1 || (await ask(question(entry)))) &&
          showReply(await cloudDiskApi.delSpaceFile(id))
        )
          await removed()
      }),
  }
  const actions = actionsOf(sheet, entry)
  const at = await choose(actions, '设置')
  if (at >= 0) await work[actions[at]]()
}
