import type { Answer, AskName, Question } from '~/model/im/wire'
import type { Connection } from './connection'
import type { Inbox } from './inbox'
import type { LocalRecords } from './localRecords'

// What a callback gets is told by its operation.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type Done = (...values: any[]) => void

/** What the operations stand on. */
export interface PluginContext {
  local: LocalRecords
  inbox: Inbox
  connection: Connection
  /** An event for the app; like every callback it comes after the call that caused it. */
  emit(name: string, ...values: unknown[]): void
  call(callback: Done | undefined, ...values: unknown[]): void
  /** Asks the office and answers through the callbacks of an operation. */
  ask<Name extends AskName>(
    name: Name,
    question: Question<Name>,
    success?: (answer: Answer<Name>) => void,
    fail?: Done,
  ): void
}
