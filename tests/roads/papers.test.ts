import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { deflateSync } from 'node:zlib'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { sheetPaper, wordPaper, wordPart } from '../papers'
import { phones, top } from '../phone'
import { hugePng } from '../pictures'

const { as } = phones({ kept: true })
const owner = '13800000002'
const run = promisify(execFile)

const go = async (page: Page, name: string, body: Buffer) => {
  await page.unrouteAll()
  await page.route('**/files/paper/*', route => route.fulfill({ body, contentType: 'application/octet-stream' }))
  await page.goto(`/subpkg/pages/notice/opendocument?url_=${encodeURIComponent(`/files/paper/${name}`)}`)
  await top(page).getByRole('button', { name: '用其他应用打开' }).waitFor()
}
/** Opens a paper as if it lay at the office. */
const open = async (page: Page, name: string, body: Buffer) => {
  await go(page, name, body)
  await page.getByText('文件加载中').waitFor({ state: 'detached' })
}

const said = (text: string, how = '') => `<w:p><w:pPr>${how}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
const numbered = (level: number, text: string, list = 1) =>
  said(text, `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr>`)
const level = (at: number, format: string, text: string) =>
  `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`
const numbering = wordPart(
  'numbering',
  [
    `<w:abstractNum w:abstractNumId="1">${level(0, 'chineseCountingThousand', '第%1条')}${level(1, 'decimal', '%1.%2')}</w:abstractNum>`,
    `<w:abstractNum w:abstractNumId="2">${level(0, 'decimal', '%1.')}</w:abstractNum>`,
    // The third list is of the first one's kind.
    ...[1, 2, 1].map((kind, at) => `<w:num w:numId="${at + 1}"><w:abstractNumId w:val="${kind}"/></w:num>`),
  ].join(''),
)
const table = (texts: string[]) => {
  const cells = texts.map(text => `<w:tc><w:tcPr><w:tcW w:w="1700" w:type="dxa"/></w:tcPr>${said(text)}</w:tc>`)
  return `<w:tbl><w:tblPr><w:tblW w:w="${1700 * texts.length}" w:type="dxa"/></w:tblPr><w:tblGrid>${'<w:gridCol w:w="1700"/>'.repeat(texts.length)}</w:tblGrid><w:tr>${cells.join('')}</w:tr></w:tbl>`
}
const drawn = (width: number, height: number) =>
  `<wp:extent cx="${width}" cy="${height}"/><a:graphic><a:graphicData><pic:pic><pic:blipFill><a:blip r:embed="image"/></pic:blipFill><pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${width}" cy="${height}"/></a:xfrm></pic:spPr></pic:pic></a:graphicData></a:graphic>`
const shown = (width: number, height: number) =>
  `<w:p><w:r><w:drawing><wp:inline>${drawn(width, height)}</wp:inline></w:drawing></w:r></w:p>`
/** Twice as wide as high, and wider than a phone. */
const picture = shown(7200000, 3600000)
/** Lies over the text, further to the right than a phone is wide. */
const seal = `<w:p><w:r><w:t>甲方（盖章）</w:t><w:drawing><wp:anchor><wp:positionH relativeFrom="column"><wp:posOffset>4320000</wp:posOffset></wp:positionH><wp:wrapNone/>${drawn(720000, 720000)}</wp:anchor></w:drawing></w:r></w:p>`
/** As programs write a box to tick, with letters that only their own fonts know. */
const box = (letter: string) => `<w:r><w:sym w:font="Wingdings 2" w:char="${letter}"/></w:r>`

test('a contract shows its head, numbers, boxes and seal, its wide table to the last column, and its pictures whole', async () => {
  const page = await as(owner)
  const clauses = [
    numbered(0, '合作'),
    numbered(1, '甲方'),
    numbered(1, '乙方'),
    numbered(0, '付款'),
    numbered(1, '定金'),
  ]
  const list = [numbered(0, '附件甲', 2), numbered(0, '附件乙', 2)]
  const end = [
    numbered(0, '验收', 3),
    `<w:p>${box('F052')}<w:r><w:t>转账</w:t></w:r>${box('00A3')}<w:r><w:t>现金</w:t></w:r></w:p>`,
    seal,
    '<w:sectPr><w:headerReference w:type="default" r:id="header"/><w:pgMar w:top="1440" w:header="720"/></w:sectPr>',
  ]
  const columns = ['序号', '名称', '规格', '数量', '单价', '税率', '合计']
  await open(
    page,
    '合同.docx',
    wordPaper([...clauses, ...list, table(columns), picture, ...end].join(''), {
      numbering: ['numbering.xml', numbering],
      header: ['header1.xml', wordPart('hdr', said('合同编号：8'))],
      image: ['media/image1.png', hugePng(100)],
    }),
  )
  // Counted numbers stand in no element: they are read as a screen reader does.
  const reader = await page.context().newCDPSession(page)
  const { nodes } = await reader.send('Accessibility.getFullAXTree')
  const read = nodes.flatMap(({ role, name }) => (role?.value === 'StaticText' ? [String(name?.value)] : []))
  expect(read.join('').replace(/\s/g, '')).toContain(
    '合同编号：8第一条合作1.1甲方1.2乙方第二条付款2.1定金1.附件甲2.附件乙第三条验收☑转账□现金',
  )
  expect((await top(page).getByText('合同编号：8').boundingBox())!.y).toBeGreaterThan(44)

  const pictures = top(page).locator('section img')
  const { width, height } = (await pictures.first().boundingBox())!
  expect(width).toBeLessThan(390)
  expect(width / height).toBeCloseTo(2, 1)
  const [stamp, signed] = [await pictures.last().boundingBox(), await top(page).getByText('甲方（盖章）').boundingBox()]
  expect(stamp!.width).toBeGreaterThan(70)
  expect(stamp!.x + stamp!.width).toBeLessThan(390)
  expect(Math.abs(stamp!.y - signed!.y)).toBeLessThan(20)
  const sum = top(page).getByText('合计')
  await top(page).getByText('序号').hover()
  await page.mouse.wheel(1000, 0)
  await expect.poll(async () => (await sum.boundingBox())!.x).toBeLessThan(360)
})

test('a roster shows what its author sees, in columns as wide as their cells', async () => {
  const page = await as(owner)
  const text = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`
  const inside = `<cols><col min="4" max="4" width="9" hidden="1"/></cols><sheetData>
    <row>${text('十二月值班表，换班请提前两天告知行政部，并在系统里提交申请')}</row>
    <row>${['日期', '姓名', '补贴', '底薪'].map(text).join('')}</row>
    <row><c s="1"><v>46381</v></c>${text('马骏')}<c s="2"><v>123.456</v></c><c><v>9000</v></c></row>
    <row hidden="1"><c s="1"><v>46382</v></c>${text('董婉清')}</row>
    <row><c s="1"><v>46383</v></c>${text('谢天宇')}<c><v>0.30000000000000004</v></c></row>
    </sheetData><mergeCells><mergeCell ref="A1:D1"/></mergeCells>`
  const sheets = [
    { name: '值班', inside },
    { name: '工资', state: 'hidden', inside },
  ]
  await open(page, '值班表.xlsx', sheetPaper(sheets, { formats: ['m"月"d"日"', '¥0.00'] }))
  const cells = top(page).locator('td')
  await expect
    .poll(() => cells.allTextContents())
    .toEqual([
      '十二月值班表，换班请提前两天告知行政部，并在系统里提交申请',
      ...['日期', '姓名', '补贴'],
      ...['12月25日', '马骏', '¥123.46'],
      ...['12月27日', '谢天宇', '0.3'],
    ])
  await expect.poll(() => top(page).locator('h2').allTextContents()).toEqual(['值班'])
  const last = (await cells.last().boundingBox())!
  expect(last.x + last.width).toBeLessThan(390)
})

test('a text reads the same in each of its usual codes', async () => {
  const page = await as(owner)
  const wide = Buffer.from('\ufeff九点彩排', 'utf16le')
  for (const body of [
    Buffer.from('九点彩排'),
    Buffer.from('\ufeff九点彩排'),
    Buffer.from('bec5b5e3b2cac5c5', 'hex'),
    wide,
    Buffer.from(wide).swap16(),
  ]) {
    await open(page, '安排.txt', body)
    await expect.poll(() => top(page).locator('pre').textContent()).toBe('九点彩排')
  }
})

const pdf = (how: { count?: number; box?: string; content?: string; picture?: Buffer }) => {
  const { count = 1, box = '0 0 300 400', content = '/X Do', picture = deflateSync(Buffer.alloc(1)) } = how
  const object = (id: number, text: string, stream?: string | Buffer) =>
    Buffer.concat(
      [
        `${id} 0 obj<<${text}${stream ? `/Length ${stream.length}` : ''}>>`,
        ...(stream ? ['stream\n', stream, '\nendstream'] : []),
        ' endobj\n',
      ].map(part => Buffer.from(part)),
    )
  return Buffer.concat([
    Buffer.from('%PDF-1.4\n'),
    object(1, '/Type/Catalog/Pages 2 0 R'),
    object(2, `/Type/Pages/Kids[3 0 R]/Count ${count}`),
    object(3, `/Type/Page/Parent 2 0 R/MediaBox[${box}]/Contents 4 0 R/Resources<</XObject<</X 5 0 R/Y 6 0 R>>>>`),
    object(4, '', content),
    // It draws itself.
    object(5, '/Type/XObject/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</X 5 0 R>>>>', '/X Do /X Do'),
    object(
      6,
      '/Type/XObject/Subtype/Image/Width 30000/Height 30000/ColorSpace/DeviceGray/BitsPerComponent 1/Filter/FlateDecode',
      picture,
    ),
    Buffer.from('trailer<</Root 1 0 R>>'),
  ])
}
const gif = Buffer.from('474946383961ffffffff80000000000000ffffff2c00000000010001000002024401003b', 'hex')
const sheetOf = (inside: string) => sheetPaper([{ name: '一', inside }])
/** Its sheet lies where no program would put it. */
const elsewhere = (paper: Buffer) =>
  Buffer.from(
    zipSync(
      Object.fromEntries(
        Object.entries(unzipSync(paper)).map(([name, part]) => [
          name.replace('worksheets/', 'other/'),
          strToU8(strFromU8(part).replaceAll('worksheets/', 'other/')),
        ]),
      ),
    ),
  )
const one = '<sheetData><row><c r="A1"><v>1</v></c></row></sheetData>'
const hostile: [name: string, make: () => Buffer][] = [
  ['一格很远.xlsx', () => sheetOf('<sheetData><row><c r="ZZZZZZ1"><v>1</v></c></row></sheetData>')],
  ['一行很远.xlsx', () => sheetOf('<sheetData><row r="999999999"><c><v>1</v></c></row></sheetData>')],
  ['列很多.xlsx', () => sheetOf(`<cols><col min="1" max="2000000000" hidden="0"/></cols>${one}`)],
  ['列在别处.xlsx', () => elsewhere(sheetOf(`<cols><col min="1" max="2000000000" hidden="0"/></cols>${one}`))],
  ['链接很大.xlsx', () => sheetOf(`${one}<hyperlinks><hyperlink ref="A1:XFD1048576" location="A1"/></hyperlinks>`)],
  ['合并很多.xlsx', () => sheetOf(`${one}<mergeCells>${'<mergeCell ref="A1:XFD1048576"/>'.repeat(2e5)}</mergeCells>`)],
  [
    '表很满.xlsx',
    () => sheetOf(`<sheetData>${`<row>${'<c><v>1</v></c>'.repeat(200)}</row>`.repeat(1500)}</sheetData>`),
  ],
  [
    '一格很长.xlsx',
    () => sheetOf(`<sheetData><row><c t="inlineStr"><is><t>${'x'.repeat(9e7)}</t></is></c></row></sheetData>`),
  ],
  ['表很空.xlsx', () => sheetOf(`${one}${' '.repeat(1.5e8)}`)],
  [
    '格式很长.xlsx',
    () =>
      sheetPaper(
        [
          {
            name: '一',
            inside: `<sheetData>${`<row>${'<c s="1"><v>1</v></c>'.repeat(200)}</row>`.repeat(200)}</sheetData>`,
          },
        ],
        {
          formats: [`0.${'0'.repeat(3e4)}`],
        },
      ),
  ],
  ['不是表.xlsx', () => Buffer.from('PK\x03\x04')],
  ['图很大.docx', () => wordPaper(picture, { image: ['media/image1.png', hugePng(30_000)] })],
  ['段很长.docx', () => wordPaper(said(`<![CDATA[${'一'.repeat(3e7)}]]>`))],
  ['段很多.docx', () => wordPaper(said('一').repeat(5e5))],
  ['表套表.docx', () => wordPaper(`${'<w:tbl><w:tr><w:tc>'.repeat(5000)}${'</w:tc></w:tr></w:tbl>'.repeat(5000)}`)],
  ['列很多.docx', () => wordPaper(`${said('一')}<w:sectPr><w:cols w:num="1000000000" w:space="1"/></w:sectPr>`)],
  ['附件很大.docx', () => wordPaper(said('一'), { image: ['media/image1.png', new Uint8Array(1.5e8)] })],
  ['页很多.pdf', () => pdf({ count: 1e9 })],
  ['页很高.pdf', () => pdf({ box: '0 0 1 14400' })],
  ['图很大.pdf', () => pdf({ content: '300 0 0 300 0 0 cm /Y Do', picture: deflateSync(Buffer.alloc(3750 * 30_000)) })],
  ['画很多.pdf', () => pdf({ content: '0 0 300 400 re f\n'.repeat(1e6) })],
  ['很大.png', () => hugePng(30_000)],
  ['很大.gif', () => gif],
  ['很长.txt', () => Buffer.alloc(5e7, '一行没有尽头')],
]

/** The most that the page takes meanwhile, in MB. */
const taken = async (page: Page, work: () => Promise<unknown>) => {
  // What the papers before it left behind isn't its own.
  await page.goto('about:blank')
  await page.goto('/')
  await page.getByRole('button', { name: '工作台' }).waitFor()
  await (await page.context().newCDPSession(page)).send('HeapProfiler.collectGarbage')
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  const renderers = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id)
  const used = async () => {
    const { stdout } = await run('ps', ['-o', 'rss=', '-p', renderers.join()])
    return Math.max(...stdout.trim().split('\n').map(Number)) / 1024
  }
  let most = 0
  let isOver = false
  // Asked while everybody waits, it would hold up the phone itself on a busy machine.
  const looks = async () => {
    while (!isOver) {
      most = Math.max(most, await used())
      await new Promise(resolve => setTimeout(resolve, 100))
    }
  }
  await Promise.all([looks(), work().finally(() => (isOver = true))])
  return most
}

// One by one: on a small machine all of them together take longer than a test may.
test.each(hostile)('a phone opens %s with the memory that it has', async (name, make) => {
  const page = await as(owner)
  expect(await taken(page, () => open(page, name, make())), 'MB').toBeLessThan(1000)
})

test('of many large pictures on one screen a phone unpacks one at a time, and shows all', async () => {
  const page = await as(owner)
  const names = Array.from({ length: 10 }, (_, at) => `image${at}`)
  const paper = wordPaper(
    names.map(name => shown(7200000, 360000).replace('"image"', `"${name}"`)).join(''),
    Object.fromEntries(names.map(name => [name, [`media/${name}.png`, hugePng(5000)]])),
  )
  const drawn = () =>
    top(page)
      .locator('section canvas')
      .evaluateAll(
        all =>
          (all as HTMLCanvasElement[]).filter(
            it => it.width && it.getContext('2d')!.getImageData(it.width / 2, it.height / 2, 1, 1).data[3],
          ).length,
      )
  const most = await taken(page, async () => {
    await open(page, '照片.docx', paper)
    await expect.poll(drawn).toBe(names.length)
  })
  // All of them at once take 900.
  expect(most).toBeLessThan(700)
})

test('a sheet that would be read for ever is given up', async () => {
  const page = await as(owner)
  await page.clock.install()
  await go(page, '格很多.xlsx', sheetOf(`<sheetData><row>${'<c><v>1</v></c>'.repeat(5e6)}</row></sheetData>`))
  await page.waitForTimeout(1000)
  await page.clock.fastForward(20_000)
  await top(page).getByText('请用其他应用打开此文件').waitFor()
})
