import { copyFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { BaseSequencer } from 'vitest/node'
import { pictures } from './scripts/drawnPictures.ts'
import { licencesPage } from './scripts/licences.ts'
import { lastRelease } from './scripts/keepLastRelease.ts'

const root = fileURLToPath(new URL('.', import.meta.url))
/** Turns `12rpx` into `calc(12 * var(--rpx))`: 750 rpx span the layout width, which ends at 375 px. */
const rpx = {
  postcssPlugin: 'rpx',
  Declaration(declaration: { prop: string; value: string }) {
    if (declaration.value.includes('rpx'))
      declaration.value = declaration.value.replace(/(-?[\d.]+)rpx\b/g, 'calc($1 * var(--rpx))')
    // The app asks no other host for its fonts.
    if (declaration.prop === 'src')
      declaration.value = declaration.value.replace(/,\s*url\(["']?\/\/[^)]*\)\s*format\([^)]*\)/g, '')
  },
}

/** Styles that hold for one component alone weigh no more for it: whether `style.css` wins is seen in the selectors. */
const weightlessScopes = {
  name: 'weightless-scopes',
  transform: (code: string, id: string) =>
    /\.vue\?.*type=style/.test(id) ? { code: code.replace(/\[data-v-[\w-]+\]/g, ':where($&)'), map: null } : undefined,
}

/** `scripts/installAndStart.mjs` puts it in the place of `dist` when it is whole. */
const built = join(root, 'dist.next/app')
const inUse = join(root, 'dist/app')

/** Ready-made compressed copies beside the built files, so that the server never compresses. */
const compressed = {
  name: 'compressed',
  apply: 'build' as const,
  async closeBundle() {
    // A build that failed tells why only when nothing fails after it.
    if (!existsSync(built)) return
    const compress = async (name: string) => {
      if (!/\.(js|mjs|css|html|svg|json|wasm|webmanifest)$/.test(name) || name.startsWith('emoji')) return
      const file = join(built, name)
      const bytes = readFileSync(file)
      if (bytes.length < 1024 || existsSync(`${file}.br`)) return
      // Most files stay the same from build to build.
      const last = join(inUse, name)
      if (existsSync(`${last}.br`) && readFileSync(last).equals(bytes)) {
        for (const way of ['br', 'gz']) copyFileSync(`${last}.${way}`, `${file}.${way}`)
        return
      }
      const quality = { [constants.BROTLI_PARAM_QUALITY]: bytes.length > 2e6 ? 6 : 11 }
      writeFileSync(`${file}.br`, await promisify(brotliCompress)(bytes, { params: quality }))
      writeFileSync(`${file}.gz`, await promisify(gzip)(bytes))
    }
    await Promise.all(readdirSync(built, { recursive: true, encoding: 'utf8' }).map(compress))
  },
}

/**
 * While a stylesheet is on its way WebKit applies no other that has come, and with one in the head it draws nothing new.
 * One for printers holds up nobody: once there it is for all. Other engines would fetch it last.
 *
 * Code that it failed to fetch ahead WebKit never asks for again, whoever imports it, unless something else has asked for
 * the same address since.
 */
const linksInWebkit = {
  name: 'links-in-webkit',
  apply: 'build' as const,
  renderChunk(code: string) {
    if (!code.includes('vite:preloadError')) return null
    const late = `{ media: 'print', onload: () => (link.sheet.media.mediaText = 'all') }`
    const ahead = `{ onerror: () => fetch(link.href, { method: 'HEAD' }).catch(() => {}) }`
    const here = `/^(?!.*Chrome).*AppleWebKit/.test(navigator.userAgent)
      ? Object.assign(link, link.rel === 'stylesheet' ? ${late} : ${ahead}) : link`
    const moved = code.replace('document.head.appendChild(link)', () => `document.body.appendChild(${here})`)
    if (moved === code) throw new Error('Vite adds the styles and the code of pages in another way')
    return moved
  },
}

/** What runs at each start Chrome then gets ready beside the page's own thread, not function by function on it. */
const compiledAhead = {
  name: 'compiled-ahead',
  apply: 'build' as const,
  enforce: 'post' as const,
  generateBundle: {
    order: 'post' as const,
    handler(_: unknown, bundle: Record<string, { name?: string; code?: string }>) {
      for (const chunk of Object.values(bundle))
        if (chunk.code && ['index', 'afterLogin', 'messages', 'ChatPage'].includes(chunk.name!))
          chunk.code = `//# allFunctionsCalledOnLoad\n${chunk.code}`
    },
  },
}

const office = `http://localhost:${process.env.PORT ?? 8080}`

const zone = 'Asia/Shanghai'
const logic = {
  environment: 'node',
  setupFiles: 'tests/patience.ts',
  // Long enough for a busy machine: only what hangs runs into it.
  testTimeout: 300_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 60_000 } },
} as const
/** Whenever these run, their clock begins at ten on a plain workday, and goes on from there; whatever is about an hour sets it. */
const atTen = {
  env: { CLOCK_AHEAD: String(Date.parse('2026-11-10T10:00:00+08:00') - Date.now()) },
  setupFiles: ['tests/morning.ts', logic.setupFiles],
}
/** Where it is ten in the morning now: what the roads do today would end at midnight. */
const morning = () => {
  const ahead = ((46 - new Date().getUTCHours()) % 24) - 12
  return `Etc/GMT${ahead > 0 ? '-' : '+'}${Math.abs(ahead)}`
}
/** Browsers crash now and then on a busy machine; what the app does happens twice, and what hangs would hang again. */
const retry = { count: 1, condition: /^(?!Test timed out)/ }
/** These change clocks or modules, or mostly wait; the other tests of the office load it once. */
const alone = ['files/uploads', 'login/smsCodes', 'equipment/{broker,cameras}'].map(
  name => `server/features/${name}.test.ts`,
)

// Threads have the zone of their process.
if (process.env.VITEST) process.env.TZ = zone

/** The roads that take longest begin first: no core waits for one of them at the end. */
const longest = [
  'everyPage',
  'covered',
  'dayOfData',
  'ownWork',
  'papers',
  'calls',
  'badDays',
  'kept',
  'frame',
  'chat',
  'clock',
  'lateAnswers',
  'deadLines',
]
class LongestFirst extends BaseSequencer {
  override async sort(files: Parameters<BaseSequencer['sort']>[0]) {
    const place = ({ moduleId }: (typeof files)[number]) => {
      const at = longest.indexOf(basename(moduleId, '.test.ts'))
      return at < 0 ? longest.length : at
    }
    return (await super.sort(files)).sort((one, other) => place(one) - place(other))
  }
}

export default defineConfig({
  root: 'app',
  plugins: [
    vue({ features: { optionsAPI: false } }),
    weightlessScopes,
    pictures(),
    licencesPage(root),
    lastRelease(root),
    linksInWebkit,
    compiledAhead,
    compressed,
  ],
  resolve: { alias: { '~': root } },
  css: { postcss: { plugins: [rpx] } },
  build: {
    outDir: '../dist.next/app',
    emptyOutDir: true,
    target: ['chrome111', 'safari16.4', 'firefox121'],
    assetsInlineLimit: 1024,
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      checks: { pluginTimings: false },
      output: {
        // What a start needs comes in few files: the login form's, the first tab's, and the messages with their list.
        codeSplitting: {
          groups: [
            { name: 'start', tags: ['$initial'], priority: 3 },
            { name: 'afterLogin', test: /app\/(afterLogin\.ts|features\/chat\/MessagesPage\.vue)$/, priority: 2 },
            { name: 'messages', test: /app\/features\/chat\/ChatList\.vue$/, priority: 1 },
          ],
        },
      },
    },
  },
  server: {
    proxy: {
      '/api': office,
      '/files': office,
      '/people': office,
      '/firm.json': office,
      '^/im(/media.*)?(\\?.*)?$': { target: office, ws: true },
    },
  },
  test: {
    root,
    sequence: { sequencer: LongestFirst },
    reporters: ['default', 'tests/lastWords.ts'],
    env: { TZ: zone },
    projects: [
      {
        extends: true,
        test: {
          ...logic,
          ...atTen,
          name: 'logic',
          include: ['{model,server}/**/*.test.ts'],
          exclude: alone,
          isolate: false,
          // Each loads the office for itself.
          maxWorkers: 4,
          restoreMocks: true,
        },
      },
      {
        extends: true,
        test: {
          ...logic,
          ...atTen,
          name: 'apart',
          include: ['tests/*.test.ts', ...alone],
          maxWorkers: 2,
          sequence: { groupOrder: 1 },
        },
      },
      {
        extends: true,
        test: {
          ...logic,
          ...atTen,
          name: 'app',
          include: ['app/**/*.test.ts'],
          // Its components import styles, which Node can't read.
          server: { deps: { inline: ['vant'] } },
          // Apart, too, but nothing in them needs a process of its own.
          pool: 'threads',
          maxWorkers: 2,
          sequence: { groupOrder: 1 },
        },
      },
      {
        extends: true,
        test: {
          ...logic,
          name: 'years',
          setupFiles: [logic.setupFiles, ...(process.env.YEARS_BESIDE ? ['tests/earlierRules.ts'] : [])],
          include: ['tests/years/*.test.ts'],
          // `npm run changes`
          exclude: process.env.YEARS_CHANGES ? [] : ['tests/years/changes.test.ts'],
          maxWorkers: 2,
        },
      },
      {
        extends: true,
        test: {
          ...logic,
          name: 'webkit',
          include: ['tests/webkit/*.test.ts'],
          // It may take a minute until WebKit has lost its way: `npm run pages`.
          exclude: process.env.EVERY_PAGE ? [] : ['tests/webkit/lostWay.test.ts'],
          env: { TZ: morning() },
          maxWorkers: 2,
          retry,
          sequence: { groupOrder: 3 },
        },
      },
      {
        extends: true,
        test: {
          name: 'roads',
          include: ['tests/roads/**/*.test.ts'],
          // These take minutes: `npm run pages`.
          exclude: process.env.EVERY_PAGE ? [] : ['tests/roads/{covered,crowd,dayOfData,sentWhole}.test.ts'],
          globalSetup: 'tests/built.ts',
          env: { TZ: morning() },
          environment: 'node',
          testTimeout: 240_000,
          expect: { poll: { timeout: 90_000 } },
          hookTimeout: 240_000,
          retry,
          // The files that a worker takes share its browser.
          isolate: false,
          // Each has a browser and an office: with fewer cores, phones wait for each other.
          maxWorkers: Math.max(2, Math.min(5, availableParallelism())),
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
