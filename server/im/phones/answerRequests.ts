import { type Answer, type AskName, type Question, refusal } from '~/model/im/wire'
import { nowWorkingFor } from '~/server/core/jobs/blockedThread'
import { Refusal } from '../../core/refusal'
import type { AccountLimits } from '../../core/requests/accountLimits'
import { openPersonQueues } from '../../core/requests/personQueues'
import type { BatchedWrites } from '../messages/batchedWrites'
import type { Device } from './connectedPhones'
import { RefusedRequest } from './refusedRequest'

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

/** Bytes that a change of a group leaves, besides what it says. */
const eachChange = 1000

export const openAnswers = ({ accountLimits, batchedWrites, handlers, lateHandlers, changesGroup }: Parts) => {
  const personQueues = openPersonQueues(accountLimits.restAfter)

  const answerNow = (ask: keyof RequestHandlers, question: unknown, device: Device): object | Promise<object> => {
    if (changesGroup(ask)) accountLimits.writes(device.userId, eachChange + JSON.stringify(question).length)
    batchedWrites.settle(device.person)
    return handlers[ask](question as never, device)
  }

  return (ask: AskName, question: unknown, device: Device, reply: (answer: object) => void) => {
    // What they have begun waits until they work here again.
    if (device.isStranger && ask !== 'ping' && ask !== 'device') return reply({ error: refusal.notConnected })
    const isLate = Object.hasOwn(lateHandlers, ask)
    const fail = (error: unknown) => {
      if (error instanceof RefusedRequest) return reply({ error: error.code })
      if (error instanceof Refusal) return reply({ error: refusal.tooMuch })
      console.error('im', ask, error)
      reply({ error: refusal.serverFault })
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
