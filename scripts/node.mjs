// Versions of many years ago read this file, too: it keeps to what they know.
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`The office needs Node 20.19 or newer; this is ${major}.${minor}: see "Node" in docs/running.md.`)
  process.exit(1)
}
