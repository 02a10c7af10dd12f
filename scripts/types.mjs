import { existsSync, rmSync, statSync } from 'node:fs'
import { relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { proxyCreateProgram } from '@volar/typescript'
import { createParsedCommandLine, createVueLanguagePlugin } from '@vue/language-core'
import ts from 'typescript'

/** What was right the last time; only what has changed since, and whoever uses it, is looked at anew. */
const known = '.cache/types'
const changedAt = file => (existsSync(file) ? statSync(file).mtimeMs : 0)
// Another check, or other packages, may see more.
const isNews = [fileURLToPath(import.meta.url), 'node_modules/.package-lock.json'].some(
  file => changedAt(file) > changedAt(known),
)
if (isNews) rmSync(known, { force: true })

const settings = ts.sys.resolvePath('tsconfig.json')
const { vueOptions } = createParsedCommandLine(ts, ts.sys, settings)
const createProgram = proxyCreateProgram(ts, ts.createProgram, (_, { options }) => ({
  languagePlugins: [createVueLanguagePlugin(ts, options, vueOptions, name => name)],
}))
const looked = new Set()
const createBuilder = (rootNames, options, host, before, errors) => {
  const oldProgram = before?.getProgramOrUndefined()
  const program = createProgram({ rootNames, options, host, oldProgram })
  // TypeScript notes what a file shows to others only once it changes: after that first change all of them would be looked at.
  for (const file of oldProgram?.getSourceFiles() ?? []) {
    const info = before.state.fileInfos.get(file.resolvedPath)
    if (info.signature === file.version && program.getSourceFileByPath(file.resolvedPath)?.version !== file.version)
      ts.BuilderState.computeDtsSignature(oldProgram, file, undefined, host, shown => (info.signature = shown))
  }
  const lookAt = program.getBindAndCheckDiagnostics.bind(program)
  program.getBindAndCheckDiagnostics = (file, ...more) => {
    looked.add(file)
    return lookAt(file, ...more)
  }
  return ts.createSemanticDiagnosticsBuilderProgram(program, host, before, errors)
}

// The lint could ask for types as well, but would work them out anew for each component.
let types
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

/** By file: one that hasn't changed isn't looked at again. */
const dropped = new Map()
const format = {
  getCanonicalFileName: name => name,
  getCurrentDirectory: ts.sys.getCurrentDirectory,
  getNewLine: () => '\n',
}
const tell = builder => {
  const wrong = [
    ...builder.getConfigFileParsingDiagnostics(),
    ...builder.getOptionsDiagnostics(),
    ...builder.getGlobalDiagnostics(),
    ...builder.getSyntacticDiagnostics(),
    ...builder.getSemanticDiagnostics(),
  ]
  types = builder.getProgram().getTypeChecker()
  for (const file of looked) {
    const found = []
    const look = it => {
      if (ts.isExpressionStatement(it) && isDropped(it.expression))
        found.push(`${relative('.', file.fileName)}: ${it.getText()}`)
      ts.forEachChild(it, look)
    }
    if (!file.fileName.includes('/node_modules/')) look(file)
    dropped.set(file.fileName, found)
  }
  looked.clear()
  const unheard = [...dropped].flatMap(([name, found]) => (builder.getSourceFile(name) ? found : []))
  if (wrong.length) console.error(ts.formatDiagnosticsWithColorAndContext(wrong, format))
  if (unheard.length)
    console.error(`Nobody hears when these fail: await them, or hand on what they throw.\n${unheard.join('\n')}`)
  if (wrong.length || unheard.length) process.exitCode = 1
  else builder.emit()
}

const how = { incremental: true, tsBuildInfoFile: known }
if (process.argv.includes('--watch')) {
  const host = ts.createWatchCompilerHost(settings, how, ts.sys, createBuilder)
  ts.createWatchProgram({
    ...host,
    afterProgramCreate(builder) {
      tell(builder)
      console.log(new Date().toLocaleTimeString('en-GB'), 'That is all. The next change is looked at by itself.')
    },
  })
} else {
  const { fileNames: rootNames, options, errors } = ts.getParsedCommandLineOfConfigFile(settings, how, ts.sys)
  tell(
    ts.createIncrementalProgram({
      rootNames,
      options,
      configFileParsingDiagnostics: errors,
      createProgram: createBuilder,
    }),
  )
}
