import { Refusal } from './refusal'

/** At most `times` per `span` ms for a key; the one after is refused with `text`. */
export const limits = () => {
  const uses = new Map<string, number[]>()
  return {
    use(key: string, times: number, span: number, text: string) {
      const now = Date.now()
      const recent = (uses.get(key) ?? []).filter(at => at > now - span)
      if (recent.length >= times) throw new Refusal(text)
      uses.set(key, [...recent, now])
      if (uses.size > 50_000) uses.clear()
    },
    forget: (key: string) => void uses.delete(key),
  }
}
