import { applicationApi } from '~/model/api'
import type { FeatureContext } from '../../core/featureContext'
import { refuse } from '../../core/refusal'
import { receiveOne } from '../files'
import { applicationBodies } from '~/model/bodies/applications'
import type { Applications } from './applicationChains'
import type { ShownApplications } from './shownApplication'

/** A signed document is decided with a signature. */
export const serveSignatures = (
  { uploads, office, serve }: FeatureContext,
  chain: Applications,
  { open }: ShownApplications,
) => {
  const { files } = office
  serve(applicationApi, applicationBodies, {
    seesign({ query, user }) {
      const record = open({ user }, query.applicationId)
      const proof = chain.stepOf(record, user.id)?.proof ?? record.steps.findLast(step => step.proof)?.proof
      const picture = files.attachments.get(proof) ?? refuse('暂无签名')
      return { url: files.address(picture) }
    },
  })

  uploads.post('/api/v1/document/sign', async request => {
    let applicationId = ''
    const about = (fields: Record<string, string>, { mimetype }: { mimetype: string }) => {
      if (mimetype !== 'image/png') refuse('请上传签名图片')
      applicationId = fields.applicationId
      return { bizCode: 'sign', secret: true }
    }
    await receiveOne({ office }, request, about, ({ id, userId }) => chain.prove(userId, applicationId, id))
    return { code: 0, msg: '签名成功', data: true }
  })
}
