import type { Firm } from '~/model/records/firm'
import { versionCode, versionName } from '~/model/version'
import type { FeatureContext } from '../../core/featureContext'

/** What the app asks before anybody logs in: which version there is, and who answers for it. */
export const serveVersionAndFirm = ({ app, office }: FeatureContext) => {
  // Read before the login, in the agreement that everybody accepts.
  app.get('/firm.json', (): Firm => {
    const { demo, firm = {} } = office.settings
    const company = office.staff.organizations.first({})?.name ?? ''
    return {
      name: firm.name || company,
      group: firm.group || company,
      mail: firm.mail || (demo ? 'privacy@example.com' : ''),
      phone: firm.phone || (demo ? '400-000-0000' : ''),
    }
  })

  // A newer app is the one that this server hands out.
  app.get('/api/v1/common/version/publish', () => ({
    code: 0,
    msg: '',
    data: {
      description: '',
      editionUrl: '/',
      editionForce: 0,
      packageType: 1,
      editionIssue: 1,
      editionNumber: versionCode,
      editionName: versionName,
      editionSilence: 0,
      isRollback: 0,
    },
  }))
}
