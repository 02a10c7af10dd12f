/** Signs that office programs draw with fonts of their own, which no phone has: those that papers use, each run from its first letter on. */
const runs: Record<string, string> = {
  Symbol: '41ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ 61αβχδεφγηιϕκλμνοπθρστυϖωξψζ A3≤ A5∞ A8♦ AC←↑→↓°±″≥×∝∂•÷≠≡≈… D5∏√ E5∑ F2∫',
  Wingdings: '28☎ 46☞ 6C●○■□□❑❒◆◆◆❖◆ 81①②③④⑤⑥⑦⑧⑨⑩ 8C❶❷❸❹❺❻❼❽❾❿ 9E·• A1○ A4◉◉ A7▪□ AB★ D8➢ DF←→↑↓ E8➔ F0⇨ FB✘✔☒☑',
  'Wingdings 2': '4F✘✔☒☑☒☒ 6A①②③④⑤⑥⑦⑧⑨⑩ 75❶❷❸❹❺❻❼❽❾❿ 96··•●○ A1■■□□',
  'Wingdings 3': '70▲▼△▽◀▶◁▷ 7C◀▶▲▼',
}
const signs = Object.entries(runs).flatMap(([font, runs]) =>
  runs.split(' ').flatMap(run => {
    const first = parseInt(run.slice(0, 2), 16)
    return [...run.slice(2)].map((sign, at) => [`${font} ${first + at}`, sign] as const)
  }),
)
const known = new Map(signs)

/** Such a letter may stand among those of private use, too. */
export const withSigns = (text: string, font: string) =>
  text.replace(/[!-ÿ\uf021-\uf0ff]/g, letter => known.get(`${font} ${letter.charCodeAt(0) & 255}`) ?? letter)
