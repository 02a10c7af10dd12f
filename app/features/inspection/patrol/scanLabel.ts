import { readLabel } from '~/model/rules/patrolCodes'
import { scanQrCode } from '~/app/common/gadgets/scanQrCode'
import { toast } from '~/app/frame/dialogs'

/** The label of a point that somebody stands before; whatever else they scan is refused. */
export const scanLabel = async () => {
  const text = await scanQrCode()
  const label = text === undefined ? undefined : readLabel(text)
  if (text !== undefined && !label) toast('请扫描合法的二维码')
  return label
}
