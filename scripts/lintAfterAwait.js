/** What acts on whatever is there by now. */
const acts = new Set([
  'openPage',
  'replacePage',
  'openFromOutside',
  'switchTab',
  'backPages',
  'showSheet',
  'loadSheet',
  'previewImages',
  'openDocument',
  'showCall',
  '$pickUser',
  '$go2ConversationPage',
  'pickOne',
  'pickSeveral',
  'pickDay',
  'pickDays',
  'pickTime',
  'pickMoment',
  'pickVersion',
])
/** These end with their page, or have looked whether it is still there. */
const waits = new Set([
  ...acts,
  'here',
  'ask',
  'askText',
  'choose',
  'chooseAction',
  'leave',
  'isHere',
  'topPage',
  'pickFiles',
  'scanQrCode',
  'scanLabel',
  'takeFace',
  'nextTick',
])

/**
 * `openPage()` and `router.openPage()` both give `openPage`; what is no call gives no name.
 */
const nameOf = call => call?.type === 'CallExpression' && (call.callee.name ?? call.callee.property?.name)

/**
 * Reports a call from `acts` that comes after a wait during which the user may have left. The
 * state is kept per function and follows the order of the source.
 */
export const afterWaits = {
  meta: {
    type: 'problem',
    schema: [],
    messages: {
      late: 'its user may be elsewhere by then: `await here(…)` goes on only where they still are',
    },
  },
  create(context) {
    // A stack with the innermost function last, so a wait in a callback doesn't make the function
    // around it late.
    const functions = []
    /** A function of this file may have the name of a shared one. */
    const isOwn = ({ callee }) => {
      // Climbs to the scope that declares the name. It is the file's own if a variable there holds
      // a function and isn't exported.
      let scope = callee.type === 'Identifier' && context.sourceCode.getScope(callee)
      while (scope && !scope.set.has(callee.name)) scope = scope.upper
      const made = scope && scope.set.get(callee.name).defs[0]?.node
      return /Function/.test(made?.init?.type) && made.parent.parent.type !== 'ExportNamedDeclaration'
    }
    // A chain is as safe as what it starts from: `ask().then(…)` passes because of `ask()`.
    const isSafe = it =>
      (waits.has(nameOf(it)) && !isOwn(it)) ||
      (it?.type === 'CallExpression' && isSafe(it.callee.object)) ||
      it?.type === 'ImportExpression'
    const begin = node => {
      const { parent } = node
      // A callback of `then` starts late unless its promise is safe: `load().then(() =>
      // openPage())` is reported.
      const follows = parent.type === 'CallExpression' && parent.callee.property?.name === 'then'
      functions.push({ isLate: follows && !isSafe(parent.callee.object) })
    }
    const end = () => functions.pop()
    return {
      ':function': begin,
      ':function:exit': end,
      'AwaitExpression:exit'(node) {
        // The latest wait decides: after `await load()` and then `await here()`, `openPage()`
        // passes.
        if (functions.length) functions.at(-1).isLate = !isSafe(node.argument)
      },
      'CallExpression:exit'(node) {
        const name = nameOf(node)
        if (!functions.at(-1)) return
        if (['isHere', 'topPage'].includes(name)) functions.at(-1).isLate = false
        else if (functions.at(-1).isLate && acts.has(name)) context.report({ node, messageId: 'late' })
      },
    }
  },
}
