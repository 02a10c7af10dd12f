/*
 * Runs the slow tests by adding their paths to the arguments; test.mjs reads these as it loads, so
 * its import comes last.
 */
import { wantWebkit } from './testBrowsers.mjs'

// What takes minutes over every page.
process.env.EVERY_PAGE = '1'
process.argv.push(
  'tests/roads/everyPage',
  'tests/roads/borrowedFaces',
  'tests/roads/lateAnswers',
  'tests/roads/ownWork',
  'tests/roads/sentWhole',
  'tests/roads/covered',
  'tests/roads/crowd',
  'tests/roads/dayOfData',
)
if (wantWebkit()) process.argv.push('tests/webkit/lostWay')
await import('./test.mjs')
