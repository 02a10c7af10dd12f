import { storage } from '~/app/frame/storage'

/** Holds the user one of these roles, where they are now? */
export const hasRole = (roles: string[]) => (storage.get('roles') ?? []).some(role => roles.includes(role))
