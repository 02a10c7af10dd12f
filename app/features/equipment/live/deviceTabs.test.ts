/*
 * Checks which tabs a list of device kinds yields and which kinds each tab covers.
 */
import { expect, test } from 'vitest'
import { tabsOf, typesOf } from './deviceTabs'

test('each kind has its tab, power meters share one, and unknown kinds have none', () => {
  const tabs = tabsOf([
    { value: 11, name: '单相' },
    { value: 12, name: '别的' },
    { value: 7, name: '门禁' },
    { value: 8, name: '配电' },
  ])
  expect(tabs.map(({ name }) => name)).toEqual(['总览', '区域', '人流', '门禁', '电力'])
  // Meters keep the order of the input, so 11 precedes 8.
  expect(tabs.map(typesOf)).toEqual([[], [], [], [7], [11, 8]])
  expect(tabs[3]).toMatchObject({ allname: '智慧门禁', icon: 'SmartAccessControl' })
})
