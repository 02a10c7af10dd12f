import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { stop } from './installAndStart.mjs'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const inPath = name =>
  (process.env.PATH ?? '').split(process.platform === 'win32' ? ';' : ':').map(folder => `${folder}/${name}`)
const places = () => [
  process.env.CHROMIUM,
  ...names.flatMap(inPath),
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  'C:/Program Files/Google/Chrome/Application/chrome.exe',
]

const findBrowser = () => places().find(place => place && existsSync(place))

/** On Debian and its relatives. */
const install = (...packages) => {
  const root = process.getuid?.() === 0 ? [] : ['sudo']
  const run = (...given) => execFileSync([...root, ...given][0], [...root, ...given].slice(1), { stdio: 'inherit' })
  run('apt-get', 'update', '-qq')
  run('apt-get', 'install', '-y', '-qq', ...packages)
}

export const noBrowser = 'The tests need Chromium or Chrome: install it, or name it in CHROMIUM.'

/** Installed where it is missing and can be. */
export const wantBrowser = () => {
  if (findBrowser()) return findBrowser()
  try {
    install('chromium', 'fonts-noto-cjk')
  } catch {
    return undefined
  }
  return findBrowser()
}

export const needBrowser = () => wantBrowser() ?? stop(noBrowser)

/** The tests run without it, too. */
const want = (name, otherwise) => {
  const found = () => inPath(name).find(existsSync)
  if (found()) return found()
  try {
    install(name)
  } catch {
    console.log(otherwise)
  }
  return found() ?? ''
}

/** The office shows cameras by it. */
export const wantFfmpeg = () => want('ffmpeg', 'Without ffmpeg no test sees the picture of a camera.')

/** The browser without windows of its own: a third less work. */
export const wantShell = () => want('chromium-headless-shell', 'Without the headless shell the tests take longer.')

/** The engine of every iPhone, in a bare window: a whole browser would hide what a test has to see. */
export const wantWebkit = () => {
  const asks = "import gi; gi.require_version('WebKit2', '4.1'); from gi.repository import WebKit2"
  const isThere = () =>
    inPath('Xvfb').some(existsSync) && spawnSync('/usr/bin/python3', ['-c', asks], { stdio: 'ignore' }).status === 0
  if (isThere()) return true
  try {
    install('gir1.2-webkit2-4.1', 'gir1.2-gtk-3.0', 'python3-gi', 'libxtst6', 'xvfb')
  } catch {
    // Said below.
  }
  if (isThere()) return true
  console.log('The roads of iPhones are left out: they need WebKit, which comes with Debian 12 and its relatives.')
  return false
}
