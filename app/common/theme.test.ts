import { expect, test, vi } from 'vitest'
import { phoneStorage } from '~/tests/phoneStorage'

test.each([
  ['OA', '#C49D62', '#C49D62'],
  ['PROJECT', '#4D56E7', '#454FFF'],
])(
  'a phone that has kept the blue theme, and goes on with the edition %s, shows pages in %s',
  async (edition, colour, bar) => {
    vi.resetModules()
    vi.stubEnv('VITE_EDITION', edition)
    vi.stubGlobal('localStorage', phoneStorage())
    const { setTheme, themeBar, themeStyle } = await import('./theme')
    setTheme('themeproject')
    expect(themeStyle()).toContain(`--primary-color: ${colour};`)
    expect(themeBar().background).toBe(bar)
    vi.unstubAllEnvs()
  },
)
