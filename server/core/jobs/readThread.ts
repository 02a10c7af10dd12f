import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parentPort, Worker, workerData } from 'node:worker_threads'
import type { UserId } from '~/model/records/ids'
import { isSound, openStore, type Store } from '../data/database'
import { nowWorkingFor } from './blockedThread'
import { Refusal } from '../refusal'

/** A long read, such as a month of five thousand people: in a thread of its own nobody's chat waits for it. */
export interface LargeRead<Asked, Found> {
  name: string
  /** Those of one thread wait for each other. */
  thread: string
  work(store: Store, asked: Asked): Found | Promise<Found>
}

const works = new Map<string, LargeRead<never, unknown>>()

/** Stands beside the feature, where the thread finds it too. The work gets a store that only reads. */
export const largeRead = <Asked, Found>(
  name: string,
  work: LargeRead<Asked, Found>['work'],
  thread = '',
): LargeRead<Asked, Found> => {
  const made = { name, work, thread }
  works.set(name, made as unknown as LargeRead<never, unknown>)
  return made
}

export const wholeCheck = largeRead('whole check', isSound)

interface Answer {
  turn: number
  found?: unknown
  refusal?: { text: string; code: number }
  error?: string
}

/** The thread's side. */
export const runReadThread = () => {
  const store = openStore(workerData as string, true)
  parentPort!.on('message', async ({ turn, name, asked }: { turn: number; name: string; asked: never }) => {
    const answer: Answer = { turn }
    try {
      answer.found = await works.get(name)!.work(store, asked)
    } catch (error) {
      if (error instanceof Refusal) answer.refusal = { text: error.message, code: error.code }
      else answer.error = (error as Error).stack ?? String(error)
    }
    parentPort!.postMessage(answer)
  })
}

/** Built beside the server; without it, as in tests, the work is done in place. */
const program = join(dirname(fileURLToPath(import.meta.url)), 'readThreadMain.js')

export const openThread = (folder: string, main = program) => {
  const start = () => {
    const waiting = new Map<number, { name: string; resolve(found: unknown): void; reject(error: Error): void }>()
    const worker = new Worker(main, { workerData: folder })
    const started = { worker, waiting }
    worker.on('message', (answer: Answer) => {
      const { turn, refusal, error } = answer
      const asked = waiting.get(turn)
      if (asked) nowWorkingFor(`what follows "${asked.name}"`)
      waiting.delete(turn)
      if (refusal) asked?.reject(new Refusal(refusal.text, refusal.code))
      else if (error) asked?.reject(new Error(error))
      else asked?.resolve(answer.found)
      if (!waiting.size) worker.unref()
    })
    // Out of memory, say: the next read starts another thread.
    const ended = (error: unknown) => {
      if (thread === started) thread = undefined
      for (const { reject } of waiting.values())
        reject(error instanceof Error ? error : new Error('the reading thread ended'))
      waiting.clear()
    }
    worker.on('error', ended)
    worker.on('exit', ended)
    return started
  }
  let thread: ReturnType<typeof start> | undefined
  let turn = 0

  return (name: string, asked: unknown) => {
    const { worker, waiting } = (thread ??= start())
    worker.ref()
    const mine = ++turn
    const found = new Promise<unknown>((resolve, reject) => waiting.set(mine, { name, resolve, reject }))
    worker.postMessage({ turn: mine, name, asked })
    return found
  }
}

export const openReadThread = (store: Store, folder: string) => {
  const threads = new Map<string, ReturnType<typeof openThread>>()
  const run = async <Asked, Found>({ name, thread, work }: LargeRead<Asked, Found>, asked: Asked): Promise<Found> => {
    if (folder === ':memory:' || !existsSync(program)) return work(store, asked)
    const ask = threads.get(thread) ?? openThread(folder)
    threads.set(thread, ask)
    return (await ask(name, asked)) as Found
  }

  const last = new Map<string, Promise<unknown>>()
  /**
   * Rights are checked before: the work asks nobody. For whom it is done: each person's reads wait for one another, so
   * that they never hold up those of the others.
   */
  return <Asked, Found>(read: LargeRead<Asked, Found>, asked: Asked, userId?: UserId): Promise<Found> => {
    if (!userId) return run(read, asked)
    const who = `${userId} ${read.thread}`
    const go = () => run(read, asked)
    const mine = (last.get(who) ?? Promise.resolve()).then(go, go)
    last.set(who, mine)
    const end = () => void (last.get(who) === mine && last.delete(who))
    mine.then(end, end)
    return mine
  }
}

export type ReadThread = ReturnType<typeof openReadThread>
