import { lasting, storage, tabStorage } from '~/app/frame/storage'

/** Never run: the compiler must refuse each line under its mark, or the types check fails. */
export const refused = () => {
  storage.get('Organizing')?.name.trim()
  // @ts-expect-error nobody has named it
  storage.get('Organizings')
  // @ts-expect-error another type than its reader expects
  storage.set('OrganizingId', { id: 1 })
  // @ts-expect-error it may be missing
  void storage.get('userdata').name
  void lasting.get(`outbox ${1}`)?.body
  // @ts-expect-error a key made at run time begins otherwise
  lasting.remove(`outbax ${1}`)
  // @ts-expect-error it lies in another drawer
  tabStorage.get('token')
}
