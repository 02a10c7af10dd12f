import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const places = [
  process.env.CHROMIUM,
  ...(process.env.PATH ?? '').split(process.platform === 'win32' ? ';' : ':').flatMap(folder => names.map(name => `${folder}/${name}`)),
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:/Program Files/Google/Chrome/Application/chrome.exe',
]

export const findBrowser = () => places.find(place => place && existsSync(place))

/** The tests drive a real browser: Debian's and its relatives' is installed when there is none. */
export const needBrowser = () => {
  if (findBrowser()) return findBrowser()
  const root = process.getuid?.() === 0 ? [] : ['sudo']
  const run = (...given) => execFileSync([...root, ...given][0], [...root, ...given].slice(1), { stdio: 'inherit' })
  try {
    run('apt-get', 'update', '-qq')
    run('apt-get', 'install', '-y', '-qq', 'chromium', 'fonts-noto-cjk')
  } catch {
    throw new Error('The tests need Chromium or Chrome: install it, or name it in CHROMIUM.')
  }
  return findBrowser()
}
