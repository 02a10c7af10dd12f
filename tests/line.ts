import { WebSocket } from 'ws'
import type { Answer, AskName, Question, Say } from '~/model/im/wire'

export interface Line {
  ask<Name extends AskName>(name: Name, question: Question<Name>): Promise<Answer<Name>>
  closed: Promise<void>
  close(): void
}

/** A bare device on the message socket. What it asks fails when the line breaks before the answer. */
export const openLine = (address: string, hear: (said: Say) => void = () => {}) =>
  new Promise<Line>((resolve, reject) => {
    const socket = new WebSocket(`${address.replace('http', 'ws')}/im`)
    const waiting = new Map<number, { resolve(answer: never): void; reject(reason: unknown): void }>()
    let last = 0
    socket.on('message', text => {
      const { re, ...frame } = JSON.parse(String(text))
      if (re === undefined) return hear(frame)
      const asked = waiting.get(re)
      waiting.delete(re)
      if (frame.error) asked?.reject(frame.error)
      else asked?.resolve(frame as never)
    })
    const closed = new Promise<void>(resolve =>
      socket.on('close', () => {
        for (const asked of waiting.values()) asked.reject('closed')
        resolve()
      }),
    )
    socket.on('error', reject)
    socket.on('open', () =>
      resolve({
        ask: (name, question) =>
          new Promise((resolve, reject) => {
            if (socket.readyState !== 1) return reject('closed')
            waiting.set(++last, { resolve, reject })
            socket.send(JSON.stringify({ n: last, ask: name, ...question }))
          }),
        closed,
        close: () => socket.close(),
      }),
    )
  })
