import type { UserId } from '~/model/records/ids'
import type { Office } from '../../core/office'
import { refuse } from '../../core/refusal'

/** Two pictures of one person measure closer than this. */
const usual = 0.5

/** What the app measures with. Numbers of another model can't be compared with its own. */
const model = 'face-api'

/** One face per person, as the phone measured it. It is compared here, and never told or written anywhere else. */
export const openFaces = ({ store, settings }: Pick<Office, 'store' | 'settings'>) => {
  store.steps([
    { name: 'faces', run: 'CREATE TABLE face (userId INTEGER PRIMARY KEY, measure TEXT NOT NULL)' },
    { name: 'faces with their model', run: "ALTER TABLE face ADD COLUMN model TEXT NOT NULL DEFAULT 'face-api'" },
  ])
  const { query } = store
  const known = (userId: UserId) =>
    query<{ measure: string }>('SELECT measure FROM face WHERE userId = ?').get(userId)?.measure

  return {
    has: (userId: UserId) => known(userId) !== undefined,
    keep: (userId: UserId, measure: number[] = refuse('照片中未检测到人脸，请重新采集')) =>
      void query('INSERT OR REPLACE INTO face (userId, measure, model) VALUES (?, ?, ?)').run(
        userId,
        JSON.stringify(measure),
        model,
      ),
    /** Refuses whoever else stands before the camera. */
    check(userId: UserId, measure: number[] | undefined) {
      const own = JSON.parse(known(userId) ?? refuse('您还未录入人脸信息')) as number[]
      if (!measure) return refuse('照片中未检测到人脸，请重新拍照')
      if (Math.hypot(...own.map((value, at) => value - measure[at])) > (settings.faceDistance ?? usual))
        refuse('人脸与录入信息不符，请重新拍照')
    },
  }
}
