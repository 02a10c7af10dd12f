// One road through the edition for projects, which takes a build of its own: the next start builds the usual one again.
process.env.VITE_EDITION = 'PROJECT'
process.argv.push('tests/roads/projectEdition')
await import('./test.mjs')
