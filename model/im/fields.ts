/**
 * What the records inside messages may hold. They come from other people: a field of another kind
 * makes the whole content unreadable, and what isn't named stays out.
 */
export type Field<Value = unknown> = (value: unknown) => Value
type Fields = Record<string, Field>
type Read<Given extends Fields> = { [Name in keyof Given]?: ReturnType<Given[Name]> }

const check =
  <Value>(isRight: (value: unknown) => boolean): Field<Value> =>
  value => {
    if (!isRight(value)) throw new TypeError(`unexpected ${typeof value}`)
    return value as Value
  }
export const text = check<string>(value => typeof value === 'string')
export const number = check<number>(value => typeof value === 'number')
/** Some clients write a switch as 1 or 0. */
export const flag = check<boolean | number>(value => typeof value === 'boolean' || typeof value === 'number')
export const anything = check<unknown>(() => true)

const array = check<unknown[]>(Array.isArray)
export const list =
  <Value>(of: Field<Value>): Field<Value[]> =>
  value =>
    array(value).map(item => of(item))

const object = check<Record<string, unknown>>(
  value => typeof value === 'object' && value !== null && !Array.isArray(value),
)
/** Unset fields may come as null. */
export const record =
  <Given extends Fields>(fields: Given): Field<Read<Given>> =>
  value => {
    const given = object(value)
    const read: Record<string, unknown> = {}
    for (const name in fields)
      if (given[name] !== undefined && given[name] !== null) read[name] = fields[name](given[name])
    return read as Read<Given>
  }
