import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const places = [
  process.env.CHROMIUM,
  ...(process.env.PATH ?? '').split(process.platform === 'win32' ? ';' : ':').flatMap(folder => names.map(name => `${folder}/${name}`)),
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:/Program Files/Google/Chrome/Application/chrome.exe',
]

export const findBrowser = () => places.find(place => place && existsSync(place))

/** On Debian and its relatives. */
const install = (...packages) => {
  const root = process.getuid?.() === 0 ? [] : ['sudo']
  const run = (...given) => execFileSync([...root, ...given][0], [...root, ...given].slice(1), { stdio: 'inherit' })
  run('apt-get', 'update', '-qq')
  run('apt-get', 'install', '-y', '-qq', ...packages)
}

/** The tests drive a real browser. */
export const needBrowser = () => {
  if (findBrowser()) return findBrowser()
  try {
    install('chromium', 'fonts-noto-cjk')
  } catch {
    throw new Error('The tests need Chromium or Chrome: install it, or name it in CHROMIUM.')
  }
  return findBrowser()
}

/** The office shows cameras by it; without it the tests see only that the page says so. */
export const wantFfmpeg = () => {
  if (!spawnSync('ffmpeg', ['-version']).error) return
  try {
    install('ffmpeg')
  } catch {
    console.log('Without ffmpeg no test sees the picture of a camera.')
  }
}
