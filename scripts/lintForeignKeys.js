/*
 * Reports `storage.set` for a key that another feature has declared. The owners are read from the
 * sources once, when the rule is loaded, and each call is then compared with the folder of its
 * file.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'

const features = new URL('../app/features/', import.meta.url).pathname
/** Which feature has declared each key that the phone keeps. */
const owners = new Map()
// Goes by indentation: keys stand four spaces in, the closing brace two. The owner is the first
// folder below features.
for (const file of readdirSync(features, { recursive: true }).filter(name => name.endsWith('.ts')))
  for (const [, keys] of readFileSync(join(features, file), 'utf8').matchAll(/interface StorageKeys \{(.*?)\n {2}\}/gs))
    for (const [, key] of keys.matchAll(/^ {4}(\w+):/gm)) owners.set(key, file.split(sep)[0])

/** One page would take over what another one keeps there. */
export const foreignKeys = {
  meta: {
    type: 'problem',
    schema: [],
    messages: { foreign: '{{owner}} keeps this: it offers what others may do with it, and work of a page is pageWork' },
  },
  create: context => ({
    "CallExpression[callee.object.name='storage'][callee.property.name='set']"(node) {
      // A key that isn't written out as a literal has no value here and passes.
      const owner = owners.get(node.arguments[0].value)
      if (owner && !context.filename.includes(join('features', owner) + sep))
        context.report({ node, messageId: 'foreign', data: { owner } })
    },
  }),
}
