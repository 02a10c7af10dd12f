/*
 * Uploads a file with a very long name and gives another a broken one, then opens both by their
 * addresses.
 */
import { expect, test } from 'vitest'
import { formOf, uploadOffice } from '~/tests/uploadOffice'

const colleague = '13800000002'
const { office, send } = uploadOffice()

test('names may be long and broken, and their files still open', async () => {
  const face = '😀'
  const { files } = office().office
  const { data } = await send(colleague, formOf(3, `${face.repeat(300)}.png`))
  // Half of a surrogate pair: `encodeURIComponent` throws on it unless it is replaced first.
  const broken = files.attachments.change((await send(colleague, formOf(3))).data.id, { fileName: `${face[1]}.png` })
  for (const url of [data.url, files.address(broken)]) {
    const { status, headers } = await fetch(office().address + url, { headers: office().pass(colleague) })
    expect([status, headers.get('content-type')]).toEqual([200, 'image/png'])
  }
})
