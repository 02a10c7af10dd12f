import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openThread } from './readThread'

test('a thread that ends takes no read along that came after it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'thread-'))
  const main = join(folder, 'main.mjs')
  writeFileSync(
    main,
    `import { parentPort } from 'node:worker_threads'
     parentPort.on('message', ({ turn, name }) => {
       if (name === 'slip') throw new Error('on purpose')
       setTimeout(() => parentPort.postMessage({ turn, ms: 0, found: name }), 50)
     })`,
  )
  const ask = openThread(folder, main)
  const next = ask('slip', null).catch((error: Error) => {
    expect(error.message).toBe('on purpose')
    return ask('next', null)
  })
  await expect(next).resolves.toBe('next')
  rmSync(folder, { recursive: true })
})
