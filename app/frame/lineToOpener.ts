type Listener = (value: never) => void

/** One end of the line between a page and the page that opened it. */
export interface Channel {
  emit(name: string, value?: unknown): void
  on<T>(name: string, listener: (value: T) => void): void
}

/** What is said before the other side listens is kept and handed over when it does. */
export const channelPair = (): [Channel, Channel] => {
  const ends = [0, 1].map(() => ({ listeners: new Map<string, Listener[]>(), waiting: new Map<string, unknown[]>() }))
  const end = (mine: number): Channel => {
    const own = ends[mine]
    const other = ends[1 - mine]
    return {
      emit(name, value) {
        const listeners = other.listeners.get(name)
        if (listeners) for (const listen of listeners) listen(value as never)
        else other.waiting.set(name, [...(other.waiting.get(name) ?? []), value])
      },
      on(name, listener) {
        own.listeners.set(name, [...(own.listeners.get(name) ?? []), listener as Listener])
        const waiting = own.waiting.get(name) ?? []
        own.waiting.delete(name)
        for (const value of waiting) (listener as Listener)(value as never)
      },
    }
  }
  return [end(0), end(1)]
}
