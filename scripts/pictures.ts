/*
 * Draws the app's pictures as SVG from icon packages and the tables of app/pictures.ts. `draw`
 * turns a path into a drawing, or into undefined where there is none. The plugin calls it per
 * request while developing, and for the whole list of `all` when building. Emoji and the files for
 * PDFs are not drawn but passed on from their packages.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync, cpSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { openPeeps } from '@dicebear/collection'
import { createAvatar } from '@dicebear/core'
import type { Plugin } from 'vite'
import { captions, glyphs, stickers, tiles } from '../app/pictures.ts'

const load = createRequire(import.meta.url)
const icon = (name: string, style = 'duotone') => {
  // Files of the regular style have no suffix: `regular/x.svg`, but `duotone/x-duotone.svg`.
  const text = readFileSync(load.resolve(`@phosphor-icons/core/assets/${style}/${name}${style === 'regular' ? '' : `-${style}`}.svg`), 'utf8')
  // Drops the outer svg tag and its viewBox, so that the shapes can go into another drawing.
  // Whoever puts them there has to reckon with their grid of 256.
  return text.slice(text.indexOf('>') + 1, text.lastIndexOf('</svg>'))
}

const svg = (size: number, inside: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}">${inside}</svg>`

/** A glyph on a soft ground: entries that stand side by side look like one family. */
const tile = (name: string, tint: string) =>
  svg(256, `<rect width="256" height="256" rx="72" fill="${tint}" opacity=".14"/><g fill="${tint}" transform="translate(48 48) scale(.625)">${icon(name)}</g>`)

const glyph = (name: string, tint: string, style?: string) => svg(256, `<g fill="${tint}">${icon(name, style)}</g>`)

const scene = (light: string, deep: string) => {
  // Moves before it scales, so x and y count in units of the scene. A size of 92 scales the icon
  // by 92/256, about 0.36.
  const put = (name: string, x: number, y: number, size: number, fill: string, opacity = 1) =>
    `<g fill="${fill}" opacity="${opacity}" transform="translate(${x} ${y}) scale(${size / 256})">${icon(name)}</g>`
  // SVG paints in the order of the source: the shadow and the circle come first, to lie behind the
  // icons.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 380 300">
    <ellipse cx="200" cy="270" rx="160" ry="18" fill="${deep}" opacity=".25"/>
    <circle cx="215" cy="140" r="112" fill="${light}" opacity=".2"/>
    ${put('buildings', 96, 42, 232, light)}${put('chat-circle-dots', 20, 66, 92, light, 0.95)}
    ${put('calendar-check', 292, 150, 78, light, 0.95)}${put('users-three', 36, 188, 84, light, 0.95)}</svg>`
}

const sticker = (name: string) => {
  const { icons } = load('@iconify-json/fluent-emoji-flat/icons.json') as { icons: Record<string, { body: string }> }
  return svg(32, icons[name].body)
}

/** A face with a line of text below, as people send them. */
const captioned = (text: string, face: string) => {
  // Rows of up to eight characters. With the `u` flag an emoji of two code units isn't cut in
  // half; an empty text gives no rows.
  const rows = text.match(/.{1,8}/gu) ?? []
  // The last row stays at 186 and those before it move up by 22: three rows stand at 142, 164 and
  // 186.
  const lines = rows.map((row, at) => `<text x="100" y="${186 - (rows.length - 1 - at) * 22}" text-anchor="middle" font-size="20" font-weight="700" font-family="sans-serif" fill="#333">${row}</text>`)
  // The sticker loses its own svg tag, since the one around it here sets place and size: 32 units
  // become 112.
  return svg(200, `<rect width="200" height="200" rx="18" fill="#fff"/><svg x="44" y="8" width="112" height="112" viewBox="0 0 32 32">${sticker(face).replace(/^<svg[^>]*>|<\/svg>$/g, '')}</svg>${lines.join('')}`)
}

/**
 * The seed hangs on the number alone, so a colleague has the same face while developing and in the
 * built app.
 */
const person = (number: number) =>
  createAvatar(openPeeps, {
    seed: `colleague ${number}`,
    backgroundColor: ['f3e6d3', 'e4ecf5', 'e6f0e6', 'f5e4e1', 'ece7f4', 'f7eed0'],
    face: ['smile', 'smileBig', 'calm', 'driven', 'smileTeethGap', 'solemn', 'lovingGrin1'],
    facialHairProbability: 15,
    accessoriesProbability: 25,
    maskProbability: 0,
    scale: 88,
  }).toString()

/** The drawing of a path below `/static/`, without its ending. */
export const draw = (path: string): string | undefined => {
  if (path in tiles) return tile(...tiles[path])
  if (path in glyphs) return glyph(...glyphs[path])
  if (path in stickers) return sticker(stickers[path])
  if (path in captions) return captioned(...captions[path])
  if (path === 'login/login') return scene('#fff', '#7a5a2c')
  if (path === 'login/pmLogin') return scene('#fff', '#1d2580')
  // Numbers above 40 get no drawing, in step with the 40 that `all` lists.
  const number = /^people\/(\d+)$/.exec(path)?.[1]
  return number && Number(number) <= 40 ? person(Number(number)) : undefined
}

/**
 * `writeBundle` counts on `draw` knowing each path in this list: a new one has to be added in both
 * places.
 */
const all = () => [
  ...[tiles, glyphs, stickers, captions].flatMap(Object.keys),
  'login/login',
  'login/pmLogin',
  ...Array.from({ length: 40 }, (_, at) => `people/${at + 1}`),
]

/** Folders of packages that the app reads as files. */
const folders: Record<string, string> = {
  emoji: dirname(load.resolve('@twemoji/svg/1f004.svg')),
  'pdf/cmaps': join(dirname(load.resolve('pdfjs-dist/package.json')), 'cmaps'),
  'pdf/fonts': join(dirname(load.resolve('pdfjs-dist/package.json')), 'standard_fonts'),
}

/** Serves all pictures while developing, and writes them beside the built app. */
export const pictures = (): Plugin => ({
  name: 'pictures',
  // `void` matters: Vite would take a returned function for a hook to call later, and `use`
  // returns the middleware app, which is one.
  configureServer: server =>
    void server.middlewares.use((request, reply, next) => {
      // `/static/people/3.svg?v=1` becomes `static/people/3.svg`.
      const path = decodeURIComponent(request.url?.split('?')[0] ?? '').slice(1)
      const folder = Object.keys(folders).find(name => path.startsWith(`${name}/`))
      const file = folder && join(folders[folder], path.slice(folder.length + 1))
      // The ending is cut off whatever it is, so a request for `.png` gets the SVG as well, with
      // the type of an SVG.
      const drawn = path.startsWith('static/') ? draw(path.slice(7).replace(/\.\w+$/, '')) : undefined
      // What is neither drawn nor in one of the folders goes on to Vite.
      if (!drawn && !(file && existsSync(file))) return next()
      if (drawn || path.endsWith('.svg')) reply.setHeader('content-type', 'image/svg+xml')
      reply.end(drawn ?? readFileSync(file!))
    }),
  writeBundle({ dir = '' }) {
    for (const path of all()) {
      const file = join(dir, 'static', `${path}.svg`)
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, draw(path)!)
    }
    // Leaves out what belongs to the package and not to its data: its package.json, licence,
    // readme and scripts.
    for (const [name, from] of Object.entries(folders))
      if (readdirSync(from).length) cpSync(from, join(dir, name), { recursive: true, filter: source => !/(package\.json|LICENSE|README.*|\.mjs|\.js)$/.test(source) })
  },
})
