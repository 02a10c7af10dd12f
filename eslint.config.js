/*
 * Sets which lint rules hold in which folders. The constants pair selectors of the syntax tree
 * with the message that somebody reads who breaks the rule; the exported list then lays them on
 * groups of files. ESLint reads that list from top to bottom, and where several entries set the
 * same rule for a file, the last one replaces the options of the others instead of adding to them.
 * So an entry for a narrower folder repeats the selectors of the wider one and has to stand after
 * it.
 */
import { readFileSync } from 'node:fs'
import vue from 'eslint-plugin-vue'
import ts from 'typescript-eslint'
import { afterWaits } from './scripts/lintAfterAwait.js'
import { foreignKeys } from './scripts/lintForeignKeys.js'

/** What the cache knows of files holds until a rule of our own changes. */
const version = ['lintAfterAwait', 'lintForeignKeys']
  .map(name => readFileSync(new URL(`scripts/${name}.js`, import.meta.url), 'utf8'))
  .join('')

const rooms = (files, forbidden, message) => ({
  files,
  rules: {
    'no-restricted-imports': ['error', { patterns: [{ group: forbidden, message }] }],
  },
})

/** What engines decide each in their own way: one room in `app/frame` knows them all. */
const ask = room => `browsers differ here: ask ${room}`
/**
 * One rule for each way to reach such a thing: by its global name, as a property of `globalThis`
 * or `navigator`, or as an attribute in a template. The rooms named in the messages have the first
 * two switched off again further down, since somebody has to call the real thing.
 */
const engines = {
  files: ['app/**'],
  rules: {
    'no-restricted-globals': [
      'error',
      { name: 'indexedDB', message: ask('app/frame/databases.ts') },
      { name: 'Notification', message: ask('app/frame/noticePermission.ts') },
      ...['AudioContext', 'OfflineAudioContext'].map(name => ({ name, message: ask('app/frame/sound.ts') })),
    ],
    'no-restricted-properties': [
      'error',
      { object: 'globalThis', property: 'indexedDB', message: ask('app/frame/databases.ts') },
      { object: 'navigator', property: 'permissions', message: ask('app/frame/noticePermission.ts') },
      { object: 'navigator', property: 'geolocation', message: ask('app/frame/position.ts') },
    ],
    'vue/no-restricted-static-attribute': [
      'error',
      { key: 'type', value: 'file', message: ask('pickFiles of app/frame/device.ts') },
    ],
  },
}
/**
 * Refuses each input made by `createElement`, whatever its type: that is set in a later statement,
 * which a selector for this call does not see.
 */
const fileInput = {
  selector: "CallExpression[callee.property.name='createElement'][arguments.0.value='input']",
  message: ask('pickFiles of app/frame/device.ts'),
}
/** What somebody is making belongs to their page, see `pageWork`: it goes when that closes. */
const foreignWork = [
  {
    selector:
      "CallExpression[callee.name='onPageShow'] CallExpression[callee.object.name='storage'][callee.property.name='remove']",
    message: 'this may be what another page is making: pageWork goes by itself',
  },
  {
    selector:
      ":matches(AssignmentExpression[left.object.name='pick'], AssignmentExpression[left.object.property.name='pick'])",
    message: 'all pages of the phone share this: who is picked only the page that asks knows',
  },
]
/** A single failure would be the end of it: the browser, or a page that nobody opens again, clings to it. */
const bareImport = {
  selector:
    ':not(ArrowFunctionExpression, ArrayExpression, ConditionalExpression) > ImportExpression:not(ArrowFunctionExpression > CallExpression > MemberExpression > ImportExpression)',
  message:
    'hand () => import(…) to fetchCode, lazyPart or loadSheet, which try again; to fetchEarly what nobody waits for',
}
/**
 * Finds `.catch(() => {})` and others whose arrow function takes no error. `.catch(error => …)`
 * and `.catch(reportFault)` pass, because there the error at least arrives somewhere.
 */
const silent = {
  selector: "CallExpression[callee.property.name='catch'] > ArrowFunctionExpression[params.length=0]",
  message: 'a slip of ours would never be heard of: reportFault lets only a lost network pass',
}
/** Numbers that stand for something: `model/rules` has a name for each. */
const coded =
  '(application|clock|calculation|date|object|approval|applicationNotice|target|device|agreement|disk|space)Type|timeUnit|isNormal|auditResult|clock(In|Out)Result'
/**
 * Matches an identifier by its whole name: `approvalType` and `clockInResult` are codes,
 * `approvalTypeName` is not.
 */
const codes = `[name=/^(${coded})$/]`
/**
 * In turn these find `it.dateType === 1`, `[1, 2].includes(it.dateType)`, `{ dateType: 1 }` and
 * `type === 51`. A comparison that holds an arrow function is left out, as in `list.filter(it =>
 * it.dateType === kind).length === 0`: there the 0 is a count and no code. Comparisons inside the
 * arrow function are still looked at by themselves.
 */
const bareCodes = [
  `BinaryExpression[operator=/^[!=]==$/][right.raw=/^\\d$/]:has(${codes}):not(:has(ArrowFunctionExpression))`,
  `CallExpression[callee.property.name='includes'][callee.object.elements.0.raw=/^\\d$/]:has(${codes})`,
  `Property[key.name=/^(${coded})$/][value.raw=/^\\d$/]`,
  "BinaryExpression[operator=/^[!=]==$/][right.raw=/^(11|12|14|51)$/]:matches([left.name='type'], [left.property.name='type'])",
].map(selector => ({ selector, message: 'this code has a name in model/rules' }))

/**
 * Hits only calls directly on `z`. The file that defines `many` and `named` is exempt in the entry
 * for `model`, as it needs the real ones.
 */
const uncounted = {
  selector: "CallExpression[callee.object.name='z'][callee.property.name=/^(array|record)$/]",
  message: 'many() and named() of model/records/wire.ts count before they look at an entry',
}
/**
 * Holds for `after(…)` and `something.after(…)` alike. It is glued to `CallExpression` in `late`,
 * which then looks at any depth inside a function handed over directly. There `add` counts as a
 * write only with an object literal: `add({ id })` is refused, `add(id)` passes.
 */
const after = ":matches([callee.name='after'], [callee.property.name='after'])"
/** What `after` tells is lost when the office ends just then. */
const late = {
  selector: [
    '[callee.property.name=/^(change|changeAll|remove|send|amend|withdraw|run|exec|atomic|attempt|order)$/]',
    "[callee.property.name='add'][arguments.0.type='ObjectExpression']",
  ]
    .map(writes => `CallExpression${after} > :function CallExpression${writes}`)
    .join(),
  message: 'what must happen is written in the transaction: after is for what may be lost',
}
/**
 * Looks at the fourth parameter alone; in `server`, `max-params` refuses a fifth anyway. `isDue:
 * boolean`, `chat: ChatId` and `limit = -1` are refused there, while an object with named fields
 * passes.
 */
const nameless = {
  selector:
    ':function > .params:nth-child(4):matches([typeAnnotation.typeAnnotation.type=/^TS(Number|String|Boolean)Keyword$/], [typeAnnotation.typeAnnotation.typeName.name=/Id$/], [right.type=/^(Literal|UnaryExpression)$/])',
  message: 'nobody can tell what stands so far behind: by name after the third argument, { isDue: true }',
}

export default ts.config(
  { ignores: ['dist*', 'data', 'node_modules', '.cache', 'app/public'] },
  ...ts.configs.recommended,
  ...vue.configs['flat/essential'],
  { files: ['**/*.vue'], languageOptions: { parserOptions: { parser: ts.parser } } },
  {
    rules: {
      'vue/multi-word-component-names': 'off',
      // What several components share stands in a sheet of its own: docs/code.md.
      'vue/enforce-style-attribute': ['error', { allow: ['scoped'] }],
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', ignoreRestSiblings: true }],
      'no-undef': 'off',
      eqeqeq: ['error', 'smart'],
      'prefer-const': 'error',
      // An interface of one module may grow in others.
      '@typescript-eslint/no-empty-object-type': ['error', { allowInterfaces: 'with-single-extends' }],
    },
  },
  {
    files: ['model/**', 'server/**'],
    ignores: ['**/*.test.ts', 'model/records/wire.ts', 'server/core/publicHolidays.ts'],
    rules: {
      'no-restricted-syntax': ['error', ...bareCodes, uncounted],
    },
  },
  {
    files: ['server/**'],
    // Those of the demo are rows of tables.
    ignores: ['**/*.test.ts', '**/{demo,*Demo}.ts', 'server/core/publicHolidays.ts'],
    rules: { 'max-params': ['error', 4], 'no-restricted-syntax': ['error', ...bareCodes, uncounted, nameless, late] },
  },
  engines,
  {
    files: ['app/**'],
    ignores: ['**/*.test.ts', 'app/main.ts', 'app/frame/appFaults.ts', 'app/im/client/pluginClient.ts'],
    // Nobody looks at the console of a phone: reportFault tells whoever can mend it.
    rules: { 'no-console': ['error', { allow: ['debug'] }] },
  },
  {
    files: ['app/{common,features}/**'],
    ignores: ['**/*.test.ts'],
    plugins: {
      office: { meta: { name: 'office', version }, rules: { 'after-waits': afterWaits, 'foreign-keys': foreignKeys } },
    },
    rules: { 'office/after-waits': 'error', 'office/foreign-keys': 'error' },
  },
  { files: ['app/**'], ignores: ['**/*.test.ts'], rules: { 'no-restricted-syntax': ['error', fileInput, bareImport] } },
  {
    files: ['app/{common,features}/**'],
    ignores: ['**/*.test.ts'],
    rules: { 'no-restricted-syntax': ['error', fileInput, bareImport, silent, ...foreignWork, ...bareCodes] },
  },
  {
    files: ['app/frame/{databases,noticePermission,position,device,sound}.ts', 'app/**/*.test.ts'],
    rules: { 'no-restricted-globals': 'off', 'no-restricted-properties': 'off', 'no-restricted-syntax': 'off' },
  },
  {
    files: ['app/features/**'],
    // These count how long something takes, on this phone alone.
    ignores: [
      '**/*.test.ts',
      'app/features/calls/useCall.ts',
      'app/features/chat/MessageMenu.vue',
      'app/features/inspection/patrol/offlineTasks.ts',
      'app/features/login/LoginPage.vue',
    ],
    rules: {
      'no-restricted-syntax': [
        'error',
        fileInput,
        bareImport,
        silent,
        ...foreignWork,
        ...bareCodes,
        ...[
          "CallExpression[callee.object.name='Date'][callee.property.name='now']",
          "NewExpression[callee.name='Date'][arguments.length=0]",
          "CallExpression[callee.name='getFormattedDate']",
        ].map(selector => ({
          selector,
          message: 'a phone may be in another zone, its clock wrong: officeTime knows what day and hour it is',
        })),
      ],
    },
  },
  {
    files: ['tests/roads/**'],
    rules: {
      'no-restricted-syntax': [
        'error',
        {
          selector:
            "CallExpression[callee.name='expect'] > AwaitExpression > CallExpression[callee.property.name=/^(count|is[A-Z].*|innerText|textContent|inputValue|getAttribute|allInnerTexts|allTextContents)$/]",
          message: 'a busy phone shows it later: await expect.poll(() => …) looks until then',
        },
      ],
    },
  },
  {
    files: ['app/**'],
    ignores: ['app/common/form/sheets/Wheels.vue', 'app/common/lists/SwipeRow.vue'],
    rules: {
      '@typescript-eslint/no-restricted-imports': [
        'error',
        {
          patterns: [
            {
              group: ['swipe-cell', 'area', 'picker', '*-picker'].map(part => `vant/es/${part}`),
              message: 'they only hear fingers: SwipeRow.vue and Wheels.vue also work with a mouse and keys',
            },
          ],
        },
      ],
    },
  },
  rooms(
    ['model/**'],
    ['~/app/**', '~/server/**', 'vue', 'node:*', 'fastify*'],
    'model knows neither the browser nor the server',
  ),
  rooms(
    ['app/frame/**'],
    ['~/server/**', '~/model/**', '~/app/common/**', '~/app/features/**', '~/app/im/**'],
    'the frame knows nothing of the office',
  ),
  rooms(
    ['app/common/**'],
    ['~/server/**', '~/app/features/*/*'],
    'shared pieces use a feature only through its index.ts',
  ),
  rooms(
    ['app/im/**'],
    ['~/server/**', '~/app/features/**'],
    'messaging opens no pages of its own: features register with it',
  ),
  rooms(
    ['app/features/**'],
    ['~/server/**', '~/app/features/*/*', '!~/app/features/*/index'],
    'a feature offers others only what its index.ts exports; inside a feature import relatively',
  ),
  rooms(['server/**'], ['~/app/**', 'vue'], 'the server never loads browser code'),
)
