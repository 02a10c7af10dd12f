import { relative } from 'node:path'
import { proxyCreateProgram } from '@volar/typescript'
import { createParsedCommandLine, createVueLanguagePlugin } from '@vue/language-core'
import ts from 'typescript'

const settings = ts.sys.resolvePath('tsconfig.json')
const { vueOptions } = createParsedCommandLine(ts, ts.sys, settings)
const { fileNames, options, errors } = ts.getParsedCommandLineOfConfigFile(settings, {}, ts.sys)
const createProgram = proxyCreateProgram(ts, ts.createProgram, () => ({
  languagePlugins: [createVueLanguagePlugin(ts, options, vueOptions, name => name)],
}))
const program = createProgram({ rootNames: fileNames, options, host: ts.createCompilerHost(options) })
const wrong = [...errors, ...ts.getPreEmitDiagnostics(program)]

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
for (const file of program.getSourceFiles()) {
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
