import { faultApi } from '~/model/api'
import { faultBodies } from '~/model/bodies/appFaults'
import type { FeatureContext } from '../../core/featureContext'
import { daysAt } from '../../core/jobs/scheduledJobs'
import { networkOf } from '../../core/requests/knownNetworks'

const day = 86_400_000
/** Of different ones: a stranger who invents some hides none of the others. */
const [most, mostFromOne] = [50, 20]

/** What goes wrong in the app stands on a phone that nobody looks at: here whoever keeps the office reads it. */
export const hearFaults = ({ office, serve }: FeatureContext) => {
  const { isReached, count } = office.rateLimits
  /** How often each has come since the last morning. */
  const told = new Map<string, number>()

  serve(faultApi, faultBodies, {
    tell: {
      open: true,
      run({ body: { message, code, page, version, engine }, address }) {
        const what = `${message}, on ${page || 'no page'}`
        const before = told.get(what)
        if (before) return void told.set(what, before + 1)
        const from = `faults from ${networkOf(address)}`
        if (told.size === most || isReached(from, mostFromOne)) return
        count(day, from)
        told.set(what, 1)
        console.error(`A fault in the app: ${what}\n  ${code}\n  ${version}; ${engine}`)
      },
    },
  })

  office.scheduledJobs.at('faults in the app', {
    run(span) {
      if (!daysAt('08:00', span).length) return
      for (const [what, times] of told)
        if (times > 1) console.error(`A fault in the app, ${times} times within a day: ${what}`)
      told.clear()
    },
  })
}
