import type { Field } from './fields'

/** Message uids are signed 64-bit integers: bigint here, bare integers inside JSON texts. */
export type Long = bigint | number

export const compare = (a: Long, b: Long) => (a < b ? -1 : a > b ? 1 : 0)
export const eq = (a: Long, b: Long) => compare(a, b) === 0
export const gt = (a: Long, b: Long) => a > b
export const gte = (a: Long, b: Long) => a >= b
export const numberValue = (value: Long) => Number(value)
export const stringValue = (value: Long | string) => BigInt(value).toString()
export const longValue = (value: Long | string) => BigInt(value)

/** Takes the quotes off a member's decimal text, at any depth. */
export const _patchToJavaLong = (json: string, key: string) =>
  json.replace(new RegExp(`("${key}"\\s*:\\s*)"(\\d+)"`, 'g'), '$1$2')
/** Puts them on again, so that parsing loses no digit. */
export const _reverseToJsLongString = (json: string, key: string) =>
  json.replace(new RegExp(`("${key}"\\s*:\\s*)(\\d+)(?=\\s*[,}\\]])`, 'g'), '$1"$2"')

export const bytesToBase64 = (bytes: Uint8Array) => {
  let binary = ''
  for (let at = 0; at < bytes.length; at += 0x8000) binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(binary)
}
export const utf8_to_b64 = (text: string) => bytesToBase64(new TextEncoder().encode(text))

export const b64_to_utf8 = (base64: string) =>
  new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(atob(base64), letter => letter.charCodeAt(0)))

/** A record as base64 of its compact JSON; unset keys are left out, those in `longs` stand as bare integers. */
export const pack = (record: object, ...longs: string[]) =>
  utf8_to_b64(longs.reduce(_patchToJavaLong, JSON.stringify(record)))

export const unpackText = <Value>(text: string, read: Field<Value>, ...longs: string[]) =>
  read(JSON.parse(longs.reduce(_reverseToJsLongString, text.slice(0, text.lastIndexOf('}') + 1))))
export const unpack = <Value>(base64: string | undefined, read: Field<Value>, ...longs: string[]) =>
  unpackText(b64_to_utf8(base64 ?? ''), read, ...longs)
