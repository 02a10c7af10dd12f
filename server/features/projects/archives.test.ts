import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { pmArchivesApi } from '~/model/api'
import { projectsOffice } from '~/tests/projectsOffice'

const [boss, clerk, tech, both, sister] = ['13800000001', '13800000002', '13800000003', '13800000005', '13900000022']
const { office, idOf, pass, formOf, running, change } = projectsOffice()

test('readers of an archive stay its readers, whoever answers for it and wherever they work', async () => {
  const home = (mobile: string, at = 0) => office().office.staff.organizationsOf(idOf(mobile))[at].id
  const reader = (mobile: string) => ({ copyRecipientId: idOf(mobile), copyRecipientOrganizationId: home(mobile) })
  const bodyOf = async (who: string, pmProjectId: number, ...readers: string[]) => {
    const { id } = await office().office.files.receive(Readable.from([Buffer.from('%PDF-1.4')]), {
      fileName: '图纸.pdf',
      bizCode: '',
      bizId: '',
      organizationId: home(who),
      userId: idOf(who),
    })
    return {
      pmProjectId,
      projectId: 1,
      projectCopyRecipients: readers.map(reader),
      arichivesDetais: [{ annexId: id, annexName: '图纸.pdf', pmDoucmentType: 3 }],
    }
  }
  const [guest, stranger] = ['13900000023', '13900000024']
  const id = await running(both, formOf('联展', [boss], { 1: both, 4: sister }))
  // By somebody of the sister company, for a reader of the project's own.
  const first = await bodyOf(sister, id, clerk)
  expect((await office().ask(sister, () => pmArchivesApi.addArchives(first))).msg).toBe('提交成功')
  await pass(boss, pmArchivesApi.getArchivesList, pmArchivesApi.archivesPass)
  const [{ id: archive }] = (await office().ask(boss, () => pmArchivesApi.getArchivesList({ pmProjectName: '联展' })))
    .data.records
  const add = async (who: string, ...readers: string[]) => {
    const body = await bodyOf(who, id, ...readers)
    const { msg } = await office().ask(who, () => pmArchivesApi.ChangeArchives(archive, body))
    return msg === '提交成功' ? pass(boss, pmArchivesApi.getArchivesChangeList, pmArchivesApi.archivesChangePass) : msg
  }
  const open = () => office().ask(guest, () => pmArchivesApi.getArchivesListDetail(archive))
  expect((await open()).msg).toBe('档案不存在')
  expect(await add(both, clerk, guest)).toBe('审批通过')
  expect((await open()).data).toMatchObject({ attachmentCount: 2 })
  // The next one knows nobody there.
  await change(both, boss, id, formOf('联展', [boss], { 1: tech }))
  expect(await add(tech, clerk, guest)).toBe('审批通过')
  expect(await add(tech, clerk, stranger)).toBe('所选人员已不在组织机构中，请重新选择')

  // The form names only those who are there, and keeps a place for who is locked out for a while.
  const { staff } = office().office
  const readers = async () =>
    (await office().ask(tech, () => pmArchivesApi.getArchivesListDetail(archive))).data.projectCopyRecipients.map(
      it => it.copyRecipientId,
    )
  staff.endPlace(staff.membership(idOf(clerk), home(clerk))!)
  staff.accounts.change(idOf(guest), { state: 'disabled' })
  expect(await readers()).toEqual([])
  expect(await add(tech, guest)).toBe(`${staff.nameOf(idOf(guest))}已不在组织机构中，请重新选择`)
  expect(await add(tech, boss)).toBe('审批通过')
  staff.accounts.change(idOf(guest), { state: 'active' })
  expect(await readers()).toEqual([boss, guest].map(idOf))

  // Who has just left one of their companies still stands on the form of the other one, and can be taken off it.
  const joint = await running(both, formOf('双岗', [boss], { 1: both }))
  const named = await bodyOf(both, joint)
  const elsewhere = home(both, 1)
  const asGuest = { copyRecipientId: idOf(both), copyRecipientOrganizationId: elsewhere }
  await office().ask(both, () => pmArchivesApi.addArchives({ ...named, projectCopyRecipients: [asGuest] }))
  await pass(boss, pmArchivesApi.getArchivesList, pmArchivesApi.archivesPass)
  const { id: own } = (await office().ask(boss, () => pmArchivesApi.getArchivesList({ pmProjectName: '双岗' }))).data
    .records[0]
  const namedNow = async () =>
    (await office().ask(boss, () => pmArchivesApi.getArchivesListDetail(own))).data.projectCopyRecipients.map(
      it => it.copyRecipientId,
    )
  staff.endPlace(staff.membership(idOf(both), elsewhere)!, { heldUntil: '2999-12-31' })
  expect(await namedNow()).toEqual([idOf(both)])
  const without = await bodyOf(both, joint, boss)
  await office().ask(both, () => pmArchivesApi.ChangeArchives(own, without))
  await pass(boss, pmArchivesApi.getArchivesChangeList, pmArchivesApi.archivesChangePass)
  expect(await namedNow()).toEqual([idOf(boss)])
})
