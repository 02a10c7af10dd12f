import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openStore } from './database'

test('what was written reaches the file of the data soon after, though nobody waits for it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'))
  const store = openStore(folder)
  const size = () => statSync(join(folder, 'office.db')).size
  store.sql.exec('CREATE TABLE note (text TEXT)')
  for (let at = 0; at < 30; at++)
    store.atomic(() => store.query('INSERT INTO note VALUES (?)').run('字'.repeat(50_000)))
  const before = size()
  await vi.waitFor(() => expect(size()).toBeGreaterThan(before + 4_000_000))
  store.close()
  rmSync(folder, { recursive: true })
})
