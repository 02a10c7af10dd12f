import { type Answer, type AskName, type Question, refusal } from '~/model/im/wire'
import { nowWorkingFor } from '~/server/core/jobs/blockedThread'
import type { AccountLimits } from '../../core/requests/accountLimits'
import { openPersonQueues } from '../../core/requests/personQueues'
import type { BatchedWrites } from '../messages/batchedWrites'
import type { Device } from './connectedPhones'
import { refuse, RefusedRequest } from './refusedRequest'

export type Reply<Name extends AskName> = (answer: Answer<Name> | { error: number }) => void

/** These wait for the disk, and reply then. */
type Late = 'send' | 'read' | 'setting'
export type LateHandlers = {
  [Name in Late]: (asked: Question<Name>, device: Device, reply: Reply<Name>) => void
}

/** What devices ask besides their coming and going, answered at once unless it is a search. */
export type RequestHandlers = {
  [Name in Exclude<AskName, 'hello' | 'goodbye' | Late>]: (
    asked: Question<Name>,
    device: Device,
  ) => Answer<Name> | Promise<Answer<Name>>
}

interface Parts {
  accountLimits: AccountLimits
  batchedWrites: BatchedWrites
  handlers: RequestHandlers
  lateHandlers: LateHandlers
  /** Whether it changes a group: its members read of it. */
  changesGroup(ask: AskName): boolean
}

/** Also for whoever has had the day's measure. */
const always = new Set<AskName>(['ping', 'device', 'ice'])
/** Bytes that a change of a group leaves, besides what it says. */
const eachChange = 1000

export const openAnswers = ({ accountLimits, batchedWrites, handlers, lateHandlers, changesGroup }: Parts) => {
  const personQueues = openPersonQueues(Infinity, (userId, ms) => accountLimits.pay(userId as number, ms))

  const answerNow = (ask: keyof RequestHandlers, question: unknown, device: Device): object | Promise<object> => {
    if (!always.has(ask) && accountLimits.take(device.userId, 'busy', 0) < 0) refuse(refusal.tooMuch)
    if (
      changesGroup(ask) &&
      accountLimits.take(device.userId, 'written', eachChange + JSON.stringify(question).length) < 0
    )
      refuse(refusal.tooMuch)
    batchedWrites.settle(device.person)
    return handlers[ask](question as never, device)
  }

  return (ask: AskName, question: unknown, device: Device, reply: (answer: object) => void) => {
    const isLate = Object.hasOwn(lateHandlers, ask)
    const fail = (error: unknown) => {
      if (!(error instanceof RefusedRequest)) console.error('im', ask, error)
      reply({ error: error instanceof RefusedRequest ? error.code : refusal.serverFault })
    }
    const answer = () => {
      nowWorkingFor(`the message service's "${ask}"`)
      try {
        if (isLate) return lateHandlers[ask as Late](question as never, device, reply)
        const found = answerNow(ask as keyof RequestHandlers, question, device)
        if (found instanceof Promise) found.then(reply).catch(fail)
        else reply(found)
      } catch (error) {
        fail(error)
      }
    }
    if (isLate) answer()
    else personQueues(device.userId, answer)
  }
}
