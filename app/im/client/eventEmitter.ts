type Handler = (...values: never[]) => void

/** Calls every handler of a name at once, in the order in which they came. */
export const createEmitter = () => {
  const handlers = new Map<string, Handler[]>()
  return {
    on: (name: string, handler: Handler) => void handlers.set(name, [...(handlers.get(name) ?? []), handler]),
    removeListener: (name: string, handler: Handler) =>
      void handlers.set(
        name,
        (handlers.get(name) ?? []).filter(known => known !== handler),
      ),
    emit: (name: string, ...values: unknown[]) =>
      handlers.get(name)?.forEach(handler => handler(...(values as never[]))),
  }
}

export type Emitter = ReturnType<typeof createEmitter>
