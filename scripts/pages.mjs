// Both tests of `tests/roads/ownWork.test.ts` over every page.
process.env.EVERY_PAGE = '1'
process.argv.push('tests/roads/ownWork')
await import('./test.mjs')
