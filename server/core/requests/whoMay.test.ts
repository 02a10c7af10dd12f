import { expect, test } from 'vitest'
import { diskTypes } from '~/model/rules/diskTypes'
import { functions } from '~/model/rules/staffRoles'
import { forms, formsOffice, open } from '~/tests/forms'
import { waysBack } from '~/tests/waysBack'
import { kind } from '../data/records'

const office = formsOffice()
const [boss, tech] = ['13800000001', '13800000003']
const [leaver, guest] = ['13900000022', '13900000030']
const outsiders = {
  'a colleague': '13900000012',
  'who has left, and manages another company': leaver,
  'a guest': guest,
  'who works nowhere': '13800000009',
}

interface Found {
  id: number
  members: number[]
  together: number
  documents: { rowId: number }[]
}
interface Try {
  door: string
  path: string
  body?: object
  /** Who may. */
  who?: string
}
const idOf = (mobile: string) => office().account(mobile).id
const home = () => ({ organizationId: office().office.staff.organizationsOf(idOf(boss))[0].id })
const last = (name: string, where: object = home()) => kind<Found>(office().office.store, name).first(where, '-id')!

const bringPeople = () => {
  const { staff, store } = office().office
  const roles = Object.keys(functions)
  const { id, ...place } = staff.memberships.first({ userId: idOf(leaver) })!
  staff.memberships.change(id, { roles })
  staff.endPlace(staff.memberships.add({ ...place, ...home(), departmentId: null, roles }))
  const album = last('disk space', { diskType: diskTypes.album })
  kind<Found>(store, 'disk space').change(album.id, { members: [...album.members, idOf(guest)] })
}

const triesOfForms = async () => {
  const tries: Try[] = []
  for (const [door, form] of Object.entries(forms)) {
    const { method, address: path, changes, bodyOf } = await open(door, form)
    tries.push({ door, path, body: bodyOf(changes[0]), who: form.who })
    const gone = door.replace(method, 'DELETE')
    if (waysBack.has(gone.replace(' ', ' api/v1/'))) tries.push({ door: gone, path })
  }
  return tries
}

/** What no form of the table does: to which record, and what is said of it. */
const otherTries = async () => {
  const { store, staff, notices } = office().office
  const materialId = last('material').id
  for (const [path, body] of [
    ['material/stock', { materialId, quantity: 9 }],
    ['material/distribute', { employees: [idOf(tech)], distributeDetails: [{ materialId, quantity: 1 }] }],
  ] as const)
    expect(await office().as(boss)('POST', path, body)).toMatchObject({ code: 0 })

  const userId = idOf(boss)
  const notice = store.query<Found>('SELECT id FROM notice WHERE userId = ?').get(userId)!
  const space = last('disk space', { ownerId: userId })
  const file = last('disk entry', { creatorId: userId })
  const booking = last('meeting room booking', { userId })
  const handedOut = last('material distribution')
  const name = { name: '新名' }
  const all: [door: string, id: string | number, body?: object, who?: string][] = [
    ['DELETE attachment/{}', last('attachment', { ...home(), userId }).id],
    ['DELETE cloud/disk/{}', space.id],
    ['PUT cloud/disk/{}', space.id, name],
    ['DELETE cloud/disk/file/{}', file.id],
    ['PUT cloud/disk/file/{}', file.id, name],
    ['DELETE cloud/disk/file/batch', '', { ids: [file.id] }],
    ['DELETE department/{}', staff.memberships.first({ userId })!.heads![0]],
    ['PUT form/template/{}', last('form template').id, name],
    ['DELETE material/distribute/{}', handedOut.id],
    ['DELETE material/distribute/together/{}', handedOut.together],
    ['DELETE material/stock/{}', last('stock movement').id],
    ['DELETE meeting/room/schedule/user/{}', booking.id],
    ['PUT meeting/room/schedule/partake/user/{}', booking.id, [userId]],
    ['DELETE message/notice/{}', notice.id],
    ['DELETE message/notice/batch/message/{}', notices.rowOf(userId, home().organizationId, 'NOTICE').id],
    ['DELETE person/wages/release/{}', last('payslip').id],
    ['DELETE pm/archives/file', `?archivesDetailIds=${last('pm archives', {}).documents[0].rowId}`, undefined, tech],
    ['DELETE py/courses/admin/sections/{}', last('course section', {}).id],
    ['DELETE release/bulletin/{}', last('bulletin').id],
    ['PUT rule/clock/{}/holiday', last('clockRule').id, {}],
  ]
  return all.map(([door, id, body, who]): Try => {
    const [, path] = door.split(' ')
    return { door, path: path.includes('{}') ? path.replace('{}', String(id)) : `${path}${id}`, body, who }
  })
}

/** From now on each request finds all as it was. */
const keepNothing = () => {
  const { store, accountLimits } = office().office
  const { answers } = accountLimits
  const undone = new Error()
  accountLimits.answers = (by, write) => {
    let answer: ReturnType<typeof write>
    try {
      return store.atomic(() => {
        answer = answers(by, write)
        throw undone
      })
    } catch (error) {
      if (error !== undone) throw error
      return answer!
    }
  }
}

test('who has nothing to do with a record neither changes nor deletes it', async () => {
  bringPeople()
  const tries = [...(await triesOfForms()), ...(await otherTries())]
  keepNothing()
  const found: string[] = []
  for (const { door, path, body, who = boss } of tries) {
    const [method] = door.split(' ')
    const { msg: said } = await office().as(who)(method, path, body)
    const others: string[] = []
    for (const [name, mobile] of Object.entries(outsiders)) {
      const { code, msg } = await office().as(mobile)(method, path, body)
      // Refused in the words that whoever may reads, too: that was no question of rights.
      if (!code || msg === said) others.push(name)
    }
    if (others.length) found.push(`${door}: ${others.join('; ')}`)
  }
  expect(found).toEqual([])

  const tried = new Set(tries.map(({ door }) => door.replace(' ', ' api/v1/')))
  const forgotten = [...waysBack].flatMap(([door, { way }]) =>
    (door.startsWith('DELETE') || (way === 'again' && door.includes('{}'))) && !tried.has(door) ? door : [],
  )
  // That ends a function in the company of who asks.
  expect(forgotten).toEqual(['DELETE api/v1/authorize/organize/{}'])
})
