import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import ts from 'typescript'
import { parse, type SFCTemplateBlock } from 'vue/compiler-sfc'

export interface Text {
  /** A feature, or a room that all of them share. */
  room: string
  /** What is filled in stands in braces. */
  text: string
  /** It stands on the screen for seconds. */
  isBrief: boolean
}
type Say = (text: string, isBrief?: boolean) => void

const isChinese = (text: string) => /\p{Script=Han}/u.test(text)
const filled = (expression: string) => `{${/^(?:[\w?!]+\.)*(\w+)$/.exec(expression.trim())?.[1] ?? ''}}`

const inScript = (source: string, say: Say) => {
  const file = ts.createSourceFile('text.ts', source, ts.ScriptTarget.Latest, true)
  const visit = (node: ts.Node, isBrief: boolean) => {
    if (ts.isCallExpression(node)) isBrief = ['refuse', 'toast'].includes(node.expression.getText())
    // Some names are texts as well.
    if (ts.isStringLiteralLike(node) || ts.isIdentifier(node)) say(node.text, isBrief)
    if (ts.isTemplateExpression(node))
      say(
        node.templateSpans.reduce(
          (text, { expression, literal }) => text + filled(expression.getText()) + literal.text,
          node.head.text,
        ),
        isBrief,
      )
    node.forEachChild(child => visit(child, isBrief))
  }
  visit(file, false)
}

type Nodes = NonNullable<SFCTemplateBlock['ast']>['children']
const inTemplate = (nodes: Nodes, say: Say) => {
  let line = ''
  const end = () => {
    say(line.replace(/\s+/g, ' ').trim())
    line = ''
  }
  for (const node of nodes)
    if ('tag' in node) {
      end()
      for (const prop of node.props)
        if ('value' in prop) say(prop.value?.content ?? '')
        else if ('exp' in prop && prop.exp) inScript(`(${prop.exp.loc.source})`, say)
      inTemplate(node.children, say)
    } else if ('content' in node) {
      if (typeof node.content === 'string') {
        line += node.content
        continue
      }
      const { source } = node.content.loc
      line += filled(source)
      inScript(`(${source})`, say)
    }
  end()
}

const inStyles = (source: string, say: Say) => {
  for (const [, text] of source.matchAll(/content: '(.+)'/g)) say(text)
}

const inPage = (source: string, say: Say) => {
  const { template, script, scriptSetup, styles } = parse(source, { sourceMap: false }).descriptor
  for (const part of [script, scriptSetup]) if (part) inScript(part.content, say)
  inTemplate(template?.ast?.children ?? [], say)
  for (const { content } of styles) inStyles(content, say)
}

const roomOf = (path: string) => {
  const [side, room, name] = path.replace(/\.\w+$/, '').split('/')
  return room === 'features' ? name : `${side}/${room}`
}

/** All Chinese texts that the office and its phones can say, those of a room together; the demo's company speaks for itself. */
export const textsOf = (root: string) => {
  const rooms: Record<string, Map<string, Text>> = {}
  const paths = ['app', 'model', 'server'].flatMap(side =>
    readdirSync(join(root, side), { recursive: true, encoding: 'utf8' })
      .sort()
      .map(path => `${side}/${path}`),
  )
  for (const path of paths) {
    if (!/\.(ts|vue|html|css)$/.test(path) || /\.test\.ts$|demo/i.test(path)) continue
    const source = readFileSync(join(root, path), 'utf8')
    if (!isChinese(source)) continue
    const room = roomOf(path)
    const texts = (rooms[room] ??= new Map())
    const say: Say = (text, isBrief = false) =>
      isChinese(text) && texts.set(text, { room, text, isBrief: isBrief || !!texts.get(text)?.isBrief })
    if (path.endsWith('.html')) for (const [, line] of source.matchAll(/>\s*([^<>]+?)\s*</g)) say(line)
    else if (path.endsWith('.vue')) inPage(source, say)
    else if (path.endsWith('.css')) inStyles(source, say)
    else inScript(source, say)
  }
  return Object.keys(rooms)
    .sort()
    .flatMap(room => [...rooms[room].values()])
}
