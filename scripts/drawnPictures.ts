import { createHash } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { openPeeps } from '@dicebear/collection'
import { createAvatar } from '@dicebear/core'
import sharp from 'sharp'
import type { Plugin } from 'vite'
import { createMp3Encoder } from 'wasm-media-encoders'
import { brown, captions, discs, glyphs, gold, grey, hub, indigo, scenes, stickers, tabs, tiles } from '../app/icons.ts'

const load = createRequire(import.meta.url)

const svg = (width: number, height: number, ...inside: string[]) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${inside.join('')}</svg>`

/** A drawing of the icon set within a bigger one. */
const icon = (name: string, fill: string, [x, y, size] = [0, 0, 256], style = 'duotone') => {
  const text = readFileSync(
    load.resolve(`@phosphor-icons/core/assets/${style}/${name}${style === 'regular' ? '' : `-${style}`}.svg`),
    'utf8',
  )
  return `<g fill="${fill}" transform="translate(${x} ${y}) scale(${size / 256})">${text.slice(text.indexOf('>') + 1, text.lastIndexOf('</svg>'))}</g>`
}

const tile = (name: string, tint: string) =>
  svg(
    256,
    256,
    `<rect width="256" height="256" rx="72" fill="${tint}" opacity=".14"/>`,
    icon(name, tint, [48, 48, 160]),
  )

const glyph = (name: string, tint: string, style?: string) => svg(256, 256, icon(name, tint, undefined, style))

const disc = (name: string, ink: string, ground: string) =>
  svg(256, 256, `<circle cx="128" cy="128" r="128" fill="${ground}"/>`, icon(name, ink, [68, 68, 120], 'fill'))

const scene = (thing: string, beside: string) =>
  svg(
    256,
    256,
    '<g fill="#C49D62"><circle cx="124" cy="118" r="96" opacity=".13"/><ellipse cx="128" cy="222" rx="84" ry="9" opacity=".16"/>',
    '<circle cx="26" cy="92" r="6" opacity=".35"/><circle cx="44" cy="186" r="4" opacity=".5"/><circle cx="226" cy="150" r="5" opacity=".35"/></g>',
    icon(thing, '#B98F52', [54, 68, 148]),
    icon(beside, '#CFAE7D', [166, 22, 64]),
  )

/** The header of the login page: an office at work, white on the colour of the edition. */
const office = (deep: string) => {
  const card = (name: string, [x, y, size]: number[]) =>
    `<rect x="${x}" y="${y + 5}" width="${size}" height="${size}" rx="${size * 0.28}" fill="${deep}" opacity=".22"/>` +
    `<rect x="${x}" y="${y}" width="${size}" height="${size}" rx="${size * 0.28}" fill="#fff"/>` +
    icon(name, deep, [x + size * 0.18, y + size * 0.18, size * 0.64])
  // Windows are the dashes of three lines; they fit where y is 21 above a multiple of 30.
  const tower = (x: number, y: number, opacity: number) =>
    `<rect x="${x}" y="${y}" width="96" height="${270 - y}" rx="10" fill="#fff" opacity="${opacity}"/>` +
    `<path d="M${x + 20} ${y + 22}V240m28 0V${y + 22}m28 0V240" stroke="${deep}" stroke-width="13" stroke-dasharray="17 13" opacity=".3"/>`
  return svg(
    380,
    300,
    '<circle cx="204" cy="142" r="130" fill="#fff" opacity=".14"/><circle cx="204" cy="142" r="94" fill="#fff" opacity=".12"/>',
    `<ellipse cx="196" cy="269" rx="172" ry="13" fill="${deep}" opacity=".3"/>`,
    tower(222, 111, 0.55),
    tower(134, 51, 0.9),
    icon('potted-plant', '#fff', [26, 164, 110]),
    card('chat-circle-dots', [46, 62, 76]),
    card('calendar-check', [264, 44, 68]),
    card('fingerprint', [290, 176, 72]),
  )
}

const face = (name: string, at: string) => {
  const { icons } = load('@iconify-json/fluent-emoji-flat/icons.json') as { icons: Record<string, { body: string }> }
  return `<svg ${at} viewBox="0 0 32 32">${icons[name].body}</svg>`
}

const caption = (path: string, name: string) => {
  const rows = path.slice(path.lastIndexOf('/') + 1).split('，')
  const size = Math.min(26, 184 / Math.max(...rows.map(row => row.length)))
  const top = 190 - rows.length * size * 1.2
  return svg(
    200,
    200,
    '<rect width="200" height="200" rx="20" fill="#fff"/>',
    face(name, `x="${100 - top * 0.45}" y="${top * 0.07}" width="${top * 0.9}" height="${top * 0.9}"`),
    `<g text-anchor="middle" font-family="sans-serif" font-weight="700" font-size="${size}" fill="#26231f">`,
    ...rows.map((row, at) => `<text x="100" y="${top + (at + 0.85) * size * 1.2}">${row}</text>`),
    '</g>',
  )
}

/** Portraits of the demo's staff: these numbers are women's, as the names there. */
const women = [2, 4, 5, 9, 11, 13, 15, 17, 20, 22, 24, 26, 31, 33, 34, 39]
const hair = {
  women: [
    'medium3',
    'long',
    'mediumBangs3',
    'grayMedium',
    'mediumStraight',
    'bangs',
    'medium1',
    'longBangs',
    'mediumBangs',
    'grayBun',
    'medium2',
  ],
  men: ['short1', 'short4', 'short5', 'grayShort', 'short2', 'pomp', 'short3'],
} as const

const portrait = (number: number) => {
  const heads = hair[women.includes(number) ? 'women' : 'men']
  return createAvatar(openPeeps, {
    seed: `colleague ${number}`,
    head: [heads[number % heads.length]],
    face: ['smile', 'calm', 'cute'],
    accessories: ['glasses', 'glasses2', 'glasses3', 'glasses5'],
    accessoriesProbability: 25,
    facialHairProbability: 0,
    maskProbability: 0,
    skinColor: ['ffdbb4', 'f6cfa3', 'edb98a'],
    headContrastColor: ['2c1b18', '4a312c', '724133'],
    clothingColor: ['3d4f6b', 'c49d62', 'f4f1ea', '8fae9b', '8fa7c9', 'c98b76', '5a5650'],
    backgroundColor: ['f3e6d3', 'e4ecf5', 'e6f0e6', 'f5e4e1', 'ece7f4', 'f7eed0'],
  }).toString()
}

const each = <T>(table: Record<string, T>, draw: (entry: T, path: string) => string) =>
  Object.entries(table).map(([path, entry]): [string, () => string] => [path, () => draw(entry, path)])

/** Every drawing by its path below `static/`, without an ending. */
export const drawings = new Map([
  ...each(tiles, entry => tile(...entry)),
  ...Object.entries(hub).flatMap(([name, drawn]) =>
    each({ [`project/${name}`]: indigo, [`project/brandColor/${name}`]: gold }, tint => tile(drawn, tint)),
  ),
  ...each(glyphs, entry => glyph(...entry)),
  ...tabs.flatMap(([folder, name, plain, chosen, tint = brown]) =>
    each<string[]>(
      { [`${folder}/${plain}`]: [grey, 'regular'], [`${folder}/${chosen}`]: [tint, 'fill'] },
      ([ink, style]) => glyph(name, ink, style),
    ),
  ),
  ...each(discs, entry => disc(...entry)),
  ...each(scenes, entry => scene(...entry)),
  ...each(stickers, name => svg(32, 32, face(name, ''))),
  ...each(captions, (name, path) => caption(path, name)),
  ...each({ 'login/login': '#8A6429', 'login/pmLogin': '#323BB8' }, office),
  ...Array.from({ length: 40 }, (_, at): [string, () => string] => [`people/${at + 1}`, () => portrait(at + 1)]),
])

/** The tones of a call, which the page plays in a loop: their length, and notes as [second, pitch]. */
const tones: Record<string, [length: number, ...notes: [number, number][]]> = {
  'ring.mp3': [3, [0, 523], [0.18, 659], [0.36, 784], [0.72, 659], [0.9, 784], [1.08, 1047]],
  'hangup.mp3': [1.5, [0, 587], [0.2, 494], [0.4, 392]],
}

const play = async ([length, ...notes]: (typeof tones)[string]) => {
  const sampleRate = 22050
  const wave = Float32Array.from({ length: length * sampleRate }, (_, at) =>
    notes.reduce((sum, [start, pitch]) => {
      const time = at / sampleRate - start
      const angle = 2 * Math.PI * pitch * time
      return time < 0
        ? sum
        : sum +
            0.3 *
              Math.min(1, time * 300) *
              Math.exp(-5 * time) *
              (Math.sin(angle) + 0.25 * Math.sin(4 * angle) * Math.exp(-12 * time))
    }, 0),
  )
  const encoder = await createMp3Encoder()
  encoder.configure({ sampleRate, channels: 1, bitrate: 64 })
  return Buffer.concat([encoder.encode([wave]).slice(), encoder.finalize().slice()])
}

/** Folders of packages that the app reads as files. */
const folders: Record<string, string> = {
  emoji: dirname(load.resolve('@twemoji/svg/1f004.svg')),
  'pdf/cmaps': join(dirname(load.resolve('pdfjs-dist/package.json')), 'cmaps'),
  'pdf/fonts': join(dirname(load.resolve('pdfjs-dist/package.json')), 'standard_fonts'),
}

const find = async (url = ''): Promise<{ type: string; body: string | Buffer } | undefined> => {
  const [, folder, path] = /^(static|emoji|pdf\/\w+)\/([^?]+)/.exec(decodeURIComponent(url.slice(1))) ?? []
  if (folder === 'static') {
    if (path in tones) return { type: 'audio/mpeg', body: await play(tones[path]) }
    const draw = drawings.get(path.replace(/\.\w+$/, ''))
    return draw && { type: 'image/svg+xml', body: draw() }
  }
  // Plain names only: nothing outside of these folders is for others.
  const file = folder in folders && /^[\w-]+\.\w+$/.test(path) && join(folders[folder], path)
  return file && existsSync(file)
    ? { type: folder === 'emoji' ? 'image/svg+xml' : 'application/octet-stream', body: readFileSync(file) }
    : undefined
}

/**
 * A browser opens each drawing as a page of its own, for which slow phones take a hundredth of a second: what pages show
 * by the dozen comes as dots, enough of them for every screen. Whatever isn't square is a large picture by itself, and
 * words are written by the phone: the machine that builds may have no Chinese font.
 */
const fitsDots = (drawing: string) => /viewBox="0 0 (\d+) \1"/.test(drawing) && !drawing.includes('<text')
const inDots = (drawing: string) => {
  const width = Number(/viewBox="0 0 (\d+)/.exec(drawing)![1])
  const dots = 256
  return sharp(Buffer.from(drawing), { density: (72 * dots) / width })
    .resize(dots)
    .png({ palette: true })
    .toBuffer()
}

/** Of everything that phones keep under its plain name. */
const mark = () => {
  const hash = createHash('sha256').update(JSON.stringify(tones))
  for (const draw of drawings.values()) {
    const drawing = draw()
    hash.update(drawing).update(String(fitsDots(drawing)))
  }
  const own = 'app/public/static'
  for (const file of readdirSync(own, { recursive: true, withFileTypes: true }))
    if (file.isFile()) hash.update(readFileSync(join(file.parentPath, file.name)))
  return hash.digest('base64url').slice(0, 12)
}

/** Serves pictures and tones while developing, and writes them beside the built app. */
export const pictures = (): Plugin => ({
  name: 'pictures',
  configureServer: server =>
    void server.middlewares.use((request, reply, next) => {
      find(request.url).then(
        found => (found ? reply.setHeader('content-type', found.type).end(found.body) : next()),
        next,
      )
    }),
  // `drawn:tabber/work.png` is the drawing itself: what every start shows costs no request.
  resolveId: name => (name.startsWith('drawn:') ? `\0${name}` : undefined),
  load: name =>
    name.startsWith('\0drawn:')
      ? `export default ${JSON.stringify(drawings.get(name.slice(7).replace(/\.\w+$/, ''))!())}`
      : undefined,
  // Phones drop what they keep when the page is another: so it is when only a picture has changed.
  transformIndexHtml: (_, { bundle }) =>
    bundle ? [{ tag: 'meta', attrs: { name: 'pictures', content: mark() } }] : [],
  async writeBundle({ dir = '' }) {
    await Promise.all(
      [...drawings].map(async ([path, draw]) => {
        const file = join(dir, 'static', path)
        mkdirSync(dirname(file), { recursive: true })
        const drawing = draw()
        writeFileSync(`${file}.svg`, drawing)
        if (fitsDots(drawing)) writeFileSync(`${file}.png`, await inDots(drawing))
      }),
    )
    for (const [name, tone] of Object.entries(tones)) writeFileSync(join(dir, 'static', name), await play(tone))
    for (const [name, from] of Object.entries(folders))
      cpSync(from, join(dir, name), {
        recursive: true,
        filter: source => !/(package\.json|LICENSE|README.*|\.mjs|\.js)$/.test(source),
      })
  },
})
