import { expect, test } from 'vitest'
import { openStore } from '../../core/data/database'
import type { Office } from '../../core/office'
import { openFaces } from './faceCheck'

test('faces enrolled before their model was written down count on, and say what made them, as new ones do', () => {
  const store = openStore(':memory:')
  store.steps([{ name: 'faces', run: 'CREATE TABLE face (userId INTEGER PRIMARY KEY, measure TEXT NOT NULL)' }])
  store.sql.exec("INSERT INTO face VALUES (1, '[1, 0]')")
  const faces = openFaces({ store, settings: {} as Office['settings'] })
  faces.keep(2, [0, 1])
  expect(() => faces.check(1, [1, 0.1])).not.toThrow()
  expect(() => faces.check(1, [0, 1])).toThrow('人脸与录入信息不符，请重新拍照')
  expect(store.query('SELECT userId, model FROM face').all()).toEqual([
    { userId: 1, model: 'face-api' },
    { userId: 2, model: 'face-api' },
  ])
})
