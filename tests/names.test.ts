import { beforeAll, expect, test, vi } from 'vitest'
import type { ShownUser } from '~/app/im/store/state'
import { isFound } from '~/model/rules/nameSearch'
import { namePortrait } from '~/server/im/people/drawnPortraits'

// Pages need a browser.
vi.mock('~/app/frame/pages', () => ({ relaunch: vi.fn(), switchTab: vi.fn() }))

let contacts: typeof import('~/app/im/store').default
let people: ShownUser[]

/** What the picture drawn of a name shows, and what people type to find whoever bears it: by letters everywhere, by their sound among colleagues. */
const names: [name: string, picture: string, letters: string[], sounds?: string[]][] = [
  ['张伟', '张伟', ['张伟 ', ' 张伟', '张　伟', '伟'], ['zhangwei', 'Zhang Wei', 'zw']],
  ['曾国强', '国强', ['曾'], ['zeng', 'zgq']],
  ['单娟', '单娟', ['单'], ['shan']],
  ['解小红', '小红', ['解'], ['xie']],
  ['仇英', '仇英', ['仇'], ['qiu']],
  ['查理', '查理', ['查'], ['zha']],
  ['区志', '区志', ['区'], ['ou']],
  ['吕布', '吕布', ['吕'], ['lv']],
  ['尉迟恭', '迟恭', ['尉迟'], ['yuchi']],
  ['万俟明', '俟明', ['万俟'], ['moqi']],
  ['阿依古丽·买买提江', '古丽', ['阿依古丽•', '阿依古丽・买', '阿依古丽.买', '阿依古丽 · 买'], ['ayiguli', 'aygl']],
  ['O’Neill Sean', 'OS', ["o'neill", 'O＇Neill', 'neill s'], ["o'n"]],
  ['𠮷㛃', '𠮷㛃', ['𠮷']],
  ['🎉 Party', '🎉P', ['party']],
  ['李雷（外包）', '李雷', ['李雷(外包)', '外包'], ['lilei']],
  ['（外包）', '外包', ['外包']],
  ['张伟 Jerry', '张伟', ['jerry', '伟jerry'], ['zw']],
  ['王 芳', '王芳', ['王芳'], ['wangfang']],
  ['灯光班2组', '2组', ['２组']],
]

beforeAll(async () => {
  contacts = (await import('~/app/im/store')).default
  const { canSpell, fetchSpelling, spelling } = await import('~/app/im/store/pinyin')
  fetchSpelling()
  await vi.waitFor(() => expect(canSpell()).toBe(true))
  people = names.map(([name]) => {
    const { full, initials } = spelling(name)
    return { displayName: name, _displayName: name, _pinyin: full, _firstLetters: initials } as ShownUser
  })
  contacts.state.contact.friendList = people
})

test.each(names)('%s', (name, picture, letters, sounds = []) => {
  expect(/>([^<>]+)<\/text>/.exec(namePortrait(name))![1]).toBe(picture)
  const found = (all: ShownUser[]) => all.map(({ displayName }) => displayName)
  for (const typed of letters) expect(isFound(name, typed), typed).toBe(true)
  for (const typed of [...letters, ...sounds]) {
    expect(found(contacts.filterContact(typed)), typed).toContain(name)
    expect(found(contacts.filterUsers(people, typed)), typed).toContain(name)
  }
})

test('groups are no people, and a name that isn’t there is not found', async () => {
  const { spelling } = await import('~/app/im/store/pinyin')
  expect(spelling('单元测试群', false).full).toBe('danyuanceshiqun')
  expect(contacts.filterContact('李四')).toEqual([])
})
