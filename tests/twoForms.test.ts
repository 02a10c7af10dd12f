import { expect, test } from 'vitest'
import { ZodObject } from 'zod'
import { served } from '~/server/core/requests/http'
import { forms, formsOffice, open } from './forms'
import { waysBack } from './waysBack'

formsOffice()

/** Why two forms can't lose each other's changes there. */
const others: Record<string, string[]> = {
  'says one thing': [
    'PUT user/avatar',
    'POST face/add',
    'POST device/operate',
    'POST employee/change',
    'POST employee/person/change',
    'PUT cloud/disk/{}',
    'PUT cloud/disk/file/{}',
    'PUT form/template/{}',
    'PUT rule/clock/{}/holiday',
    'POST rule/clock/shift/schedule/choose/me',
  ],
  'reads who is there just before it is sent': ['PUT meeting/room/schedule/partake/user/{}'],
  'names the report that it corrects, and is refused once that has been': ['POST report/submit'],
  'is verified as a whole': ['PUT user/revise/person'],
  'only adds documents': ['POST pm/archives/{}/change'],
}

test('each request that changes a record is tried here, or says why not', () => {
  const changing = [...waysBack].flatMap(([door, { way }]) =>
    way === 'again' || door.endsWith('/change') ? door.replace('api/v1/', '') : [],
  )
  /** Leaders decide on the first one before there is another, and that is refused where it was written over an older version. */
  const isVersion = (door: string) => {
    const { body } = served().get(door.replace(' ', ' api/v1/'))!
    return body instanceof ZodObject && 'revision' in body.shape
  }
  const known = [...Object.keys(forms), ...Object.values(others).flat()]
  expect(changing.filter(door => !known.includes(door) && !isVersion(door))).toEqual([])
})

test.each(Object.entries(forms))(
  '%s: what one person changes in two forms of a record both stands',
  async (door, form) => {
    const { row, answers, method, address, changes, bodyOf } = await open(door, form)
    const [one, other, both = { ...one, ...other }] = changes
    for (const change of [one, other]) await answers(method, address, bodyOf(change))
    expect((await form.reads()).find(({ id }) => id === row.id)).toMatchObject(both)
  },
)
