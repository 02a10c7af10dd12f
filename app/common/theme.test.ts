import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'

test.each([
  ['OA', '#C49D62'],
  ['PROJECT', '#4D56E7'],
])(
  'a phone that has kept the blue theme, and goes on with the edition %s, shows pages in %s',
  async (edition, colour) => {
    vi.resetModules()
    vi.stubEnv('VITE_EDITION', edition)
    vi.stubGlobal('localStorage', phoneStorage())
    const { setTheme, themeStyle } = await import('./theme')
    setTheme('themeproject')
    expect(themeStyle()).toContain(`--primary-color: ${colour};`)
    vi.unstubAllEnvs()
  },
)
