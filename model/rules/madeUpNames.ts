/** What an account is called until somebody has told its name: nobody is verified by it. */
export const madeUpName = (mobile: string) => `用户${mobile.slice(-4)}`
/** Numbers change, and such a name stays. */
export const isMadeUp = (name: string) => /^用户\d{4}$/.test(name)
