import { expect, test, vi } from 'vitest'
import { openOffice } from './core/office'
import { foundCompanies } from './foundCompanies'

const boss = '13811112222'

const open = () =>
  openOffice({
    port: 0,
    data: ':memory:',
    timeZone: 'Asia/Shanghai',
    demo: false,
    demoPassword: 'first',
    secret: 'test',
    adminMobile: boss,
  })

/** One start after the other, each with its own COMPANY_NAME; what the last one says, and who stands below whom. */
const starts = async (...settings: string[]) => {
  const office = open()
  const { organizations } = office.staff
  let told = ''
  for (const names of settings) {
    const [rename, to] = names.split(' is renamed ')
    if (to) organizations.change(organizations.first({ name: rename })!.id, { name: to })
    else
      told = await foundCompanies({
        ...office,
        settings: { ...office.settings, companies: names.split('; ').filter(Boolean) },
      })
  }
  const tree = organizations.find().map(({ name, parentId }) => `${name} < ${organizations.get(parentId ?? 0)?.name}`)
  return { told, tree: tree.sort() }
}

test.each([
  {
    it: 'a holding that comes later stands above the companies that were there',
    settings: ['剧院', '集团; 剧院; 酒店'],
    tree: ['集团 < undefined', '剧院 < 集团', '酒店 < 集团'],
  },
  {
    it: 'a holding that was named in second place moves up once it is named first',
    settings: ['剧院', '剧院; 集团; 酒店', '集团; 剧院; 酒店'],
    tree: ['集团 < undefined', '剧院 < 集团', '酒店 < 集团'],
    told: '集团 now stands above 剧院 and the other companies',
  },
  {
    it: 'a changed name founds no second company, and says what to do',
    settings: ['集团; 酒店', '集团; 大酒店'],
    tree: ['集团 < undefined', '酒店 < 集团'],
    told: '大酒店 from COMPANY_NAME is no company here',
  },
  {
    it: 'a company that was renamed in the address book is known by both names',
    settings: ['集团; 酒店', '酒店 is renamed 大酒店', '集团; 大酒店', '集团; 酒店'],
    tree: ['大酒店 < 集团', '集团 < undefined'],
  },
  {
    it: 'once renamed in the address book, it stands by its new name beside one that is added',
    settings: ['集团; 酒店', '酒店 is renamed 大酒店', '集团; 大酒店; 剧院'],
    tree: ['集团 < undefined', '大酒店 < 集团', '剧院 < 集团'],
  },
  {
    it: 'a slip after that still founds nothing',
    settings: ['集团; 酒店; 剧院', '酒店 is renamed 大酒店', '集团; 大酒店; 剧院', '集团; 大酒店; 大剧院'],
    tree: ['集团 < undefined', '大酒店 < 集团', '剧院 < 集团'],
    told: '大剧院 from COMPANY_NAME is no company here',
  },
  {
    it: 'a name that was taken out long ago is in nobody’s way',
    settings: ['集团; 酒店', '集团', '集团; 剧院'],
    tree: ['集团 < undefined', '剧院 < 集团', '酒店 < 集团'],
  },
  {
    it: 'a company that was renamed is the holding once it is named first, also by its old name',
    settings: ['集团; 剧院', '剧院 is renamed 大剧院', '剧院; 集团'],
    tree: ['大剧院 < undefined', '集团 < 大剧院'],
  },
  {
    it: 'a name that is back again isn’t free for a slip, nor one of a setting that was missing once',
    settings: ['集团; 酒店', '集团', '集团; 酒店', '', '集团; 大酒店'],
    tree: ['集团 < undefined', '酒店 < 集团'],
    told: '大酒店 from COMPANY_NAME is no company here',
  },
  {
    it: 'a company that is named twice is founded once',
    settings: ['集团', '集团; 剧院; 剧院'],
    tree: ['集团 < undefined', '剧院 < 集团'],
  },
])('$it', async ({ settings, tree, told = '' }) => {
  const done = await starts(...settings)
  expect(done.tree).toEqual(tree.sort())
  expect(done.told).toContain(told)
})

test('a company whose only manager leaves it by this very start has another one at once', async () => {
  const office = open()
  await foundCompanies(office)
  office.staff.addAccount({ mobile: '13933334444' })
  const settings = { ...office.settings, adminMobile: '13933334444', locked: [`${boss}@我的公司`] }
  expect(await foundCompanies({ ...office, settings })).toContain('13933334444 now manages 我的公司')
})

test('who is named as administrator and manages nothing is told who can change that', async () => {
  const office = open()
  await foundCompanies(office)
  office.staff.addAccount({ mobile: '13933334444' })
  const start = (adminMobile: string) => foundCompanies({ ...office, settings: { ...office.settings, adminMobile } })
  expect(await start('13933334444')).toContain('manages no company')
  expect(await start(boss)).toBe('')
})

test('whom a company has let go gets it back by no number that still stands in a setting, but by one that is written anew', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const office = open()
  const { accounts, memberships, endPlace } = office.staff
  const start = (adminMobile?: string, locked?: string[]) => {
    vi.setSystemTime(Date.now() + 60_000)
    return foundCompanies({ ...office, settings: { ...office.settings, adminMobile, locked } })
  }
  await start(boss)
  const { id } = accounts.first({ mobile: boss })!
  const hasLeft = `${boss} from ADMIN_MOBILE has left`
  expect(await start(boss, [`${boss}@我的公司`]), 'with this very start').toContain(hasLeft)
  endPlace(memberships.first({ userId: id })!)
  expect(await start(boss)).toContain(hasLeft)
  // Whoever has the number by now isn't the one who was named, either.
  accounts.change(id, { mobile: '', formerMobile: boss })
  const { id: next } = office.staff.addAccount({ mobile: boss })
  expect(await start(boss)).toContain(hasLeft)
  expect(memberships.count({ userId: [id, next] })).toBe(0)

  await start()
  expect(await start(boss), 'they are meant').toContain(`${boss} now manages 我的公司`)
  endPlace(memberships.first({ userId: next })!)
  expect(await start('13933334444')).toContain('13933334444 now manages 我的公司')
  vi.useRealTimers()
})
