import { lasting } from '~/app/frame/storage'

export const client = {
  getClientId() {
    const known = lasting.get<string>('clientId')
    if (known) return known
    const made = crypto.getRandomValues(new Uint32Array(4)).join('')
    lasting.set('clientId', made)
    return made
  },
  connect(_userId: string, _token: string) {},
  disconnect() {},
  /** While the user leaves nothing may connect them again. */
  leaving(_on: boolean) {},
}
