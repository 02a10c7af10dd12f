import { z } from 'zod'

/** Neither Chinese nor a sign that a terminal would obey. */
const plain = (max: number) =>
  z
    .string()
    .max(max)
    .regex(/^[ -~]*$/)

/** What the requests of `faultApi` take: 2 KB in all. */
export const faultBodies = {
  tell: z.object({
    message: plain(200),
    /** The app's code where it happened. */
    code: plain(200),
    page: plain(100),
    version: plain(100),
    engine: plain(300),
  }),
}
