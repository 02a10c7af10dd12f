import { expect, test } from 'vitest'
import { Config } from '.'

test('the platform code is asked of the device once it is known', () => {
  const code = (platform: string, deviceType: string) => {
    Config.platform = -1
    Config.device = () => ({ platform, deviceType })
    return Config.getQLNPlatform()
  }
  expect([
    code('ios', 'phone'),
    code('ios', 'pad'),
    code('android', 'pad'),
    code('', 'phone'),
    code('windows', 'pad'),
    code('android', 'phone'),
  ]).toEqual([1, 8, 9, 0, 3, 2])
})
