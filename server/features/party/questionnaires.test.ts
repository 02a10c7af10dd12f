/*
 * Plays the life of a form through requests to one test office: designing, naming fillers,
 * answering, reminding, and people leaving and coming back. The helpers send each request as the
 * person with the given mobile number. The tests share the office and build on each other: the
 * second adds a form to the one left by the first, and the third counts the records sent in the
 * second, so they must run in this order and none works alone.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { FormRecord, FormStatistics, FormTemplate } from '~/model/records/forms'
import type { NoticeRecord } from '~/model/records/notices'
import { added, changed } from '~/model/rules/questionnaireDesign'
import type { FormQuestion } from '~/model/rules/templateFields'
import { openTestOffice } from '~/tests/office'

let office: Awaited<ReturnType<typeof openTestOffice>>
beforeAll(async () => void (office = await openTestOffice()))
afterAll(() => office.close())

const [boss, head, tech, brand, sister] = ['13800000001', '13800000002', '13800000003', '13800000004', '13900000022']
const id = (mobile: string) => office.account(mobile).id
const company = () => office.office.staff.organizationsOf(id(boss))[0].id

/**
 * Built with the designer's own rules, so that a question has the shape the office expects,
 * options included.
 */
const asks = (type: number, title: string, isRequired = false) => changed(added([], type), 0, { title, isRequired })[0]
/**
 * Answers go by position: text at 0, one option at 1, several options at 2, files at 4. Only the
 * first two are required.
 */
const questions = [
  asks(1, '姓名', true),
  asks(8, '是否参加', true),
  asks(9, '协助'),
  asks(13, '照片'),
  asks(17, '材料'),
]
const design = (who: string, more: object = {}) =>
  office.as(who)('POST', 'form/template', {
    name: '报名表',
    content: JSON.stringify(questions),
    partyBuildingType: 1,
    type: 1,
    organizationId: company(),
    projectId: 1,
    ...more,
  })
/**
 * Undefined when the office refuses, since the reply then has no records; an empty array means
 * allowed but nothing found.
 */
const list = async (who: string, whose = 'me', branch = 1) =>
  (await office.as(who)('GET', `form/template/list/${whose}?partyBuildingType=${branch}&type=1`)).data?.records as
    FormTemplate[] | undefined
const setMembers = (who: string, form: number, ...members: string[]) =>
  office.as(who)('PUT', `form/template/${form}/member`, { members: members.map(id) })
/**
 * Values are matched to the questions by position and missing ones are sent as an empty string.
 * What is in more overwrites every question, to play a phone that alters them.
 */
const fill = (who: string, formTemplateId: number, values: unknown[], more: object = {}) =>
  office.as(who)('POST', 'form/record', {
    formTemplateId,
    content: JSON.stringify(questions.map((question, at) => ({ ...question, value: values[at] ?? '', ...more }))),
    partyBuildingType: 1,
    type: 1,
  })
const records = async (who: string, form: number, query = '') =>
  (await office.as(who)('GET', `form/record/list/history?formTemplateIds=${form}${query}`)).data?.records as
    FormRecord[] | undefined
const statistics = async (who: string, form: number) =>
  (await office.as(who)('GET', `form/template/${form}/detail`)).data as FormStatistics
const [yes, no] = questions[1].popupList!

/**
 * Takes away the place in the company and returns a function that gives it back. The old id is
 * left out, so coming back makes a new place with the same details.
 */
const leave = (mobile: string) => {
  const { staff } = office.office
  const { id: place, ...kept } = staff.membership(id(mobile), company())!
  staff.memberships.remove(place)
  staff.changed(id(mobile))
  return () => {
    staff.memberships.add(kept)
    staff.changed(id(mobile))
  }
}

test('who runs the branch designs forms; the office checks what it is sent', async () => {
  expect((await design(tech)).code).toBe(403)
  expect((await design(sister)).code).toBe(403)
  // Each row changes one thing in an otherwise good form and names the message that it must bring.
  for (const [more, msg] of [
    [{ name: ' ' }, '请输入表单名称'],
    [{ content: '[]' }, '请选择表单问题'],
    [{ content: JSON.stringify([asks(1, '')]) }, '表单格式错误'],
    [{ content: JSON.stringify([{ ...asks(8, '问'), popupList: [] }]) }, '表单格式错误'],
    [{ content: '{' }, '提交的内容有误，请返回重试（content）'],
  ] as const)
    expect((await design(boss, more)).msg).toBe(msg)
  const popupList = Array.from({ length: 6 }, () => ({
    uid: crypto.randomUUID(),
    value: '全心全意为人民服务'.repeat(3),
  }))
  // A very large form has to pass whole: 300 questions with 6 options of 27 characters are 48,600
  // characters of option text alone.
  const many = Array.from({ length: 300 }, (_, at) => ({ ...asks(9, `第${at}问`), popupList }))
  expect((await design(boss, { name: '长'.repeat(100), content: JSON.stringify(many) })).msg).toBe('创建成功')
  const [form] = (await list(boss))!
  expect(JSON.parse(form.content)).toEqual(many)
  // No fillers yet, nothing in another branch, and no list at all for somebody who doesn't run the
  // branch.
  expect([form.isSetMember, await list(boss, 'me', 3), await list(tech)]).toEqual([0, [], undefined])
  expect((await office.as(boss)('PUT', `form/template/${form.id}`, { name: '问卷' })).code).toBe(0)
  expect((await office.as(tech)('PUT', `form/template/${form.id}`, { name: '我的' })).code).toBe(403)
  expect((await list(boss))![0].name).toBe('问卷')
})

test('fillers are told, answer the questions of the office, and see their own records alone', async () => {
  await design(boss)
  const [{ id: form }] = (await list(boss))!
  // Nobody has been named yet, so even a complete answer is refused.
  expect((await fill(tech, form, ['周子昂', yes])).msg).toBe('您不是该表单的填写人员')
  expect((await setMembers(tech, form, tech)).code).toBe(403)
  await setMembers(boss, form, tech, head, brand, sister)
  const told = async (who: string) =>
    ((await office.as(who)('GET', 'message/notice/list?typeCode=NOTICE')).data.records as NoticeRecord[]).filter(
      ({ approvalType }) => approvalType === 61,
    )
  expect(JSON.parse((await told(tech))[0].paramsJSON)).toMatchObject({
    formTemplateName: '报名表',
    partyBuildingType: 1,
  })
  expect((await list(tech, 'member/me'))![0].isSubmit).toBe(0)

  // Puts only the record of a file into the store, which is enough to test whose it is.
  const upload = (who: string) =>
    office.office.files.attachments.add({
      userId: id(who),
      bizCode: '2',
      bizId: '',
      organizationId: company(),
      fileName: 'a.pdf',
      key: `key-${who}`,
      size: 1,
      contentType: 'application/pdf',
    })
  const [mine, foreign] = [upload(tech), upload(head)]
  // All of these are sent with a changed title and with isRequired off, yet the first two still
  // fail: the office goes by its own questions. An option that isn't in the form counts as no
  // answer, and a file of somebody else's is refused.
  for (const [values, msg] of [
    [['', yes], '请检查数据是否填写完成'],
    [['周子昂', { uid: 'made up', value: '参加' }], '请检查数据是否填写完成'],
    [['周子昂', yes, '', '', [{ id: foreign.id }]], '附件不存在，请重新上传'],
    [
      [
        '周子昂',
        { ...yes, value: '改过的' },
        [questions[2].popupList![1]],
        '',
        [{ id: mine.id, url: 'https://elsewhere/a' }],
      ],
      '提交成功',
    ],
    [['周子昂', no], '提交成功'],
  ] as const)
    expect((await fill(tech, form, [...values], { title: '改过的', isRequired: false })).msg).toBe(msg)
  await fill(head, form, ['林晓雯', no])

  // Newest first: the one from head, then the two from tech, so the third is the earliest.
  const [, , first] = (await records(boss, form))!
  const answers = JSON.parse(first.content) as FormQuestion[]
  expect(answers.map(({ title }) => title)).toEqual(questions.map(({ title }) => title))
  // The option has its wording from the form and the file its address from the office, not what
  // the phone sent for them.
  expect(answers.map(({ value }) => value)).toMatchObject([
    '周子昂',
    yes,
    [questions[2].popupList![1]],
    '',
    [{ id: mine.id, url: `/files/key-${tech}/a.pdf` }],
  ])
  // A filler who asks for the records of somebody else still gets their own two; for the boss the
  // same filter leaves one.
  expect([
    (await records(tech, form))!.length,
    (await records(tech, form, `&creatorIds=${id(head)}`))!.length,
    (await records(boss, form, `&creatorIds=${id(head)}`))!.length,
    (await records(brand, form))!.length,
  ]).toEqual([2, 2, 1, 0])
  expect((await list(tech, 'member/me'))![0].isSubmit).toBe(1)

  const remind = async (...members: string[]) =>
    (await office.as(boss)('PUT', `form/template/${form}/remind`, { members: members.map(id) })).msg
  // Nobody named, then one who has answered, then one of each: only brand is late, and that is
  // enough for a success.
  expect([await remind(), await remind(tech), await remind(tech, brand)]).toEqual([
    '暂无需要提醒的人员',
    '暂无需要提醒的人员',
    '提醒成功',
  ])
  // The reminder stands in place of brand's first notice, while tech, who was not reminded, keeps
  // the original.
  expect([(await told(brand)).map(({ name }) => name), (await told(tech)).map(({ name }) => name)]).toEqual([
    ['请尽快填写表单：报名表'],
    ['您有新的表单需要填写：报名表'],
  ])

  await office.as(boss)('PUT', `form/template/${form}`, { name: '活动报名表' })
  expect(JSON.parse((await told(brand))[0].paramsJSON).formTemplateName, 'by the name under which it is found').toBe(
    '活动报名表',
  )
  // Who is taken off the list loses the notice; who stays is not told a second time.
  await setMembers(boss, form, tech, head)
  expect([(await told(brand)).length, (await told(tech)).length]).toEqual([0, 1])
  await setMembers(boss, form, tech, head, brand)

  const older = (await list(boss))!.at(-1)!.id
  await setMembers(boss, older, tech)
  // The older form comes first because it still waits for an answer, although the list otherwise
  // runs from new to old.
  expect((await list(tech, 'member/me'))!.map(({ id, isSubmit }) => [id, isSubmit])).toEqual([
    [older, 0],
    [form, 1],
  ])
})

test('who has answered counts for good, who hasn’t while they are there; forms stay when their creator leaves', async () => {
  const [{ id: form }] = (await list(boss))!
  const names = async () => {
    const { submitMembers, noSubmitMembers, ...figures } = await statistics(boss, form)
    return [submitMembers.map(({ userId }) => userId), noSubmitMembers.map(({ userId }) => userId), figures]
  }
  // Three records from two people: tech has sent two, head one.
  expect(await names()).toEqual([
    [id(tech), id(head)],
    [id(brand)],
    { submitPeopleQuantity: 2, noSubmitPeopleQuantity: 1, submitRecordQuantity: 3 },
  ])
  const comesBack = [leave(tech), leave(brand)]
  // Head now comes first: members present today lead, and senders who have left follow.
  expect(await names(), 'who has left owes nothing; what they sent is still theirs').toEqual([
    [id(head), id(tech)],
    [],
    { submitPeopleQuantity: 2, noSubmitPeopleQuantity: 0, submitRecordQuantity: 3 },
  ])
  expect(
    (await statistics(boss, form)).submitMembers.map(({ creatorName, hasLeft = false }) => [creatorName, hasLeft]),
  ).toEqual([
    ['林晓雯', false],
    ['周子昂', true],
  ])
  expect((await records(boss, form, `&creatorIds=${id(tech)}`))!.length).toBe(2)
  // Gives head the same name and department as tech, who has left, so that only the end of the
  // mobile number tells the two apart.
  const { accounts, memberships, membership } = office.office.staff
  const kept = membership(id(head), company())!
  accounts.change(id(head), { name: '周子昂' })
  memberships.change(kept.id, {
    departmentId: office.office.staff.left.first({ userId: id(tech) }, '-id')!.departmentId,
  })
  expect(
    (await statistics(boss, form)).submitMembers.map(
      ({ creatorName, departmentName }) => `${creatorName} ${departmentName}`,
    ),
  ).toEqual(['周子昂 舞台技术组 · 尾号0002', '周子昂 舞台技术组 · 尾号0003'])
  accounts.change(id(head), { name: '林晓雯' })
  memberships.change(kept.id, kept)
  for (const back of comesBack) back()
  // Brand lost the place among the fillers on leaving, and coming back to the company doesn't
  // restore it.
  expect((await names())[1], 'nobody is a filler by joining').toEqual([])

  await setMembers(boss, form, tech, brand)
  accounts.change(id(brand), { state: 'disabled' })
  // Brand is locked out and missing from this list, yet must still be a filler afterwards.
  await setMembers(boss, form, tech)
  accounts.change(id(brand), { state: 'active' })
  expect((await names())[1], 'nobody is left out while they are locked out').toEqual([id(brand)])

  const { staff } = office.office
  const place = staff.membership(id(brand), company())!
  staff.memberships.change(place.id, { roles: ['ROLE_PARTYBUILDING_MANAGER'] })
  expect((await list(brand))!.length, 'each manager has their own list').toBe(0)
  expect((await records(brand, form))!.length).toBe(3)
  // With the boss gone both forms pass to brand, and they leave brand's list again once the boss
  // is back.
  const returns = leave(boss)
  expect((await list(brand))!.length).toBe(2)
  returns()
  expect((await list(brand))!.length).toBe(0)
  accounts.change(id(boss), { state: 'disabled' })
  expect((await list(brand))!.length, 'nobody else could go on with them').toBe(2)
  accounts.change(id(boss), { state: 'active' })
})
