/*
 * Gathers the names, makers and licence texts of the packages in use and writes them as one HTML
 * page beside the built app. The lock file says which packages there are, and the folder of an
 * installed one gives its author and texts. What `makers` says of a package goes before what its
 * package.json says. The packages have to be installed before the build, as the texts are read
 * from node_modules.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'

/** What packages don't say of their makers, or say wrongly. Of those for development only these are in the app: it has their drawings. */
const makers: Record<string, string> = {
  '@twemoji/svg':
    'Emoji: Twemoji, © Twitter, Inc and other contributors (https://github.com/jdecked/twemoji), unchanged, under CC-BY 4.0 (https://creativecommons.org/licenses/by/4.0/)',
  '@iconify-json/fluent-emoji-flat':
    'Faces of stickers: Fluent Emoji, © Microsoft Corporation (https://github.com/microsoft/fluentui-emoji), under the MIT License (https://github.com/microsoft/fluentui-emoji/blob/main/LICENSE)',
  '@phosphor-icons/core':
    'Icons: Phosphor Icons, © Phosphor Icons (https://phosphoricons.com), recoloured and put together, under the MIT License',
  '@dicebear/collection':
    'Portraits of the demo: Open Peeps by Pablo Stanley (https://www.openpeeps.com), under CC0 1.0 (https://creativecommons.org/publicdomain/zero/1.0/)',
  'wasm-media-encoders':
    'Encoders of sound: LAME (https://lame.sourceforge.io), under the LGPL 2 (https://www.gnu.org/licenses/old-licenses/lgpl-2.0.html); Ogg Vorbis, © Xiph.Org Foundation (https://xiph.org), under the BSD License (https://xiph.org/licenses/bsd/)',
}

type Package = { version: string; license?: string; dev?: boolean }

/**
 * Looks at the start of the file name, so `LICENSE-MIT.txt` and `ThirdPartyNotices` count. The
 * lookahead keeps out code such as `license.js` or `notice.d.ts`.
 */
const isLicence = (path: string) => /^(licen[cs]e|copying|notice|third.?party)(?!.*\.[mc]?[jt]s$)/i.test(basename(path))

/** Some name only in their README what they have taken in. */
const textsOf = (folder: string) => {
  // Nested packages have entries of their own in the lock file. Only the part after `folder` is
  // searched for node_modules, because `folder` itself lies in one.
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(file => file.isFile())
    .map(file => join(file.parentPath, file.name))
    .filter(path => !path.slice(folder.length).includes('node_modules'))
  const read = (path: string) => readFileSync(path, 'utf8').trim()
  const readme = files.find(path => /^readme(\.md)?$/i.test(path.slice(folder.length + 1)))
  // Takes the section from a heading such as `## License` up to the next line that starts with
  // `#`. With the `m` flag `$` fits at the end of any line, so `(?![^])` demands that nothing
  // follows: the end of the text.
  const [said = ''] = (readme && /^#+ *licen[cs].*?(?=^#|$(?![^]))/ims.exec(read(readme))) || []
  // The set drops a text that stands in two files, and the filter drops empty ones.
  return [...new Set([...files.filter(isLicence).sort().map(read), said.trim()])].filter(Boolean)
}

/**
 * `&` goes first: later it would turn the `&lt;` just made into `&amp;lt;`.
 */
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')
/**
 * Escapes before it links, or the tags put in here would be escaped, too.
 */
const linked = (text: string) => escaped(text).replace(/https:[^\s,;)]+/g, '<a href="$&">$&</a>')

/** All that the app and the office carry, on this machine. */
export const licences = (root: string) => {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, Package>
  }
  // Keyed by name and version, so a package that is installed at two places in the tree is shown
  // once.
  const parts = new Map<string, string>()
  for (const [path, { version, license = '', dev }] of Object.entries(packages)) {
    const name = path.slice(path.lastIndexOf('node_modules/') + 13)
    // Of packages for other machines only the name is in the list.
    if (!path || (dev && !(name in makers)) || !existsSync(join(root, path))) continue
    const { author, homepage = '' } = JSON.parse(readFileSync(join(root, path, 'package.json'), 'utf8'))
    // npm allows an author as an object or as plain text.
    const by = [author?.name ?? author, homepage].filter(Boolean).join(', ')
    parts.set(
      `${name} ${version}`,
      `<details><summary>${escaped(`${name} ${version}`)} <small>${escaped(license)}</small></summary><p>${linked(makers[name] ?? by)}</p>` +
        `${textsOf(join(root, path))
          .map(text => `<pre>${escaped(text)}</pre>`)
          .join('')}</details>`,
    )
  }
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Licences</title>
<style>
body { max-width: 720px; margin: 0 auto; padding: 16px; font: 16px/1.5 sans-serif; overflow-wrap: anywhere; color: #26231f }
ul { padding-left: 20px }
summary { padding: 8px 0; cursor: pointer }
small { color: #6b645b }
pre { white-space: pre-wrap; font-size: 13px }
a { color: #8a6429 }
</style>
<h1>Licences</h1>
<p>This office is made with the work of many others. These are their names and terms.</p>
<ul>${Object.values(makers)
    .map(text => `<li>${linked(text)}`)
    .join('\n')}</ul>
${[...parts]
  .sort(([one], [other]) => (one < other ? -1 : 1))
  .map(([, part]) => part)
  .join('\n')}
</html>
`
}

export const licencesPage = (root: string) => ({
  name: 'licences',
  apply: 'build' as const,
  // Runs once the bundle is written, so the page goes into the finished output folder.
  writeBundle: ({ dir = '' }) => writeFileSync(join(dir, 'licences.html'), licences(root)),
})
