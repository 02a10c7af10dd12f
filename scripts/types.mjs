import { existsSync, statSync } from 'node:fs'
import { relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { proxyCreateProgram } from '@volar/typescript'
import { createParsedCommandLine, createVueLanguagePlugin } from '@vue/language-core'
import ts from 'typescript'

/** What was right the last time; only what has changed since, and whoever uses it, is looked at anew. */
const known = '.cache/types'
const settings = ts.sys.resolvePath('tsconfig.json')
const { vueOptions } = createParsedCommandLine(ts, ts.sys, settings)
const { fileNames, options, errors } = ts.getParsedCommandLineOfConfigFile(
  settings,
  { incremental: true, tsBuildInfoFile: known },
  ts.sys,
)
const createProgram = proxyCreateProgram(ts, ts.createProgram, () => ({
  languagePlugins: [createVueLanguagePlugin(ts, options, vueOptions, name => name)],
}))
const host = ts.createIncrementalCompilerHost(options)
const program = createProgram({ rootNames: fileNames, options, host })

const looked = new Set()
const lookAt = program.getBindAndCheckDiagnostics.bind(program)
program.getBindAndCheckDiagnostics = (file, ...more) => {
  looked.add(file)
  return lookAt(file, ...more)
}
const changedAt = file => (existsSync(file) ? statSync(file).mtimeMs : 0)
// Another check, or other packages, may see more.
const isNews = [fileURLToPath(import.meta.url), 'node_modules/.package-lock.json'].some(
  file => changedAt(file) > changedAt(known),
)
const before = isNews ? undefined : ts.readBuilderProgram(options, host)
const builder = ts.createSemanticDiagnosticsBuilderProgram(program, host, before, errors)
const wrong = [
  ...builder.getConfigFileParsingDiagnostics(),
  ...builder.getOptionsDiagnostics(),
  ...builder.getGlobalDiagnostics(),
  ...builder.getSyntacticDiagnostics(),
  ...builder.getSemanticDiagnostics(),
]

// The lint could ask for types as well, but would work them out anew for each component.
const types = program.getTypeChecker()
/** A promise that nobody waits for, and whose failure nobody would hear of. */
const isDropped = it => {
  if (ts.isParenthesizedExpression(it)) return isDropped(it.expression)
  if (ts.isConditionalExpression(it)) return isDropped(it.whenTrue) || isDropped(it.whenFalse)
  if (ts.isBinaryExpression(it)) return /^(&&|\|\||\?\?|,)$/.test(it.operatorToken.getText()) && isDropped(it.right)
  if (!ts.isCallExpression(it) || !types.getTypeAtLocation(it).getProperty('catch')) return false
  const how = ts.isPropertyAccessExpression(it.expression) ? it.expression.name.text : ''
  if (how === 'finally') return isDropped(it.expression.expression)
  return !(how === 'catch' && it.arguments.length) && !(how === 'then' && it.arguments.length > 1)
}
const dropped = []
for (const file of looked) {
  const look = it => {
    if (ts.isExpressionStatement(it) && isDropped(it.expression))
      dropped.push(`${relative('.', file.fileName)}: ${it.getText()}`)
    ts.forEachChild(it, look)
  }
  if (!file.fileName.includes('/node_modules/')) look(file)
}

const { sys } = ts
const format = {
  getCanonicalFileName: name => name,
  getCurrentDirectory: sys.getCurrentDirectory,
  getNewLine: () => '\n',
}
if (wrong.length) console.error(ts.formatDiagnosticsWithColorAndContext(wrong, format))
if (dropped.length)
  console.error(`Nobody hears when these fail: await them, or hand on what they throw.\n${dropped.join('\n')}`)
if (wrong.length || dropped.length) process.exitCode = 1
else builder.emit()
