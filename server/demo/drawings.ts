import { drawnAsJpeg } from '../core/data/thumbnails'

/** `part` of its size: a small copy travels with a message. */
const page = (width: number, height: number, inner: string, { part = 1 } = {}) =>
  drawnAsJpeg(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width * part}" height="${height * part}">${inner}</svg>`,
  )

/** A stage in the light of the evening; each hue is another scene, with other players. */
export const stagePhoto = (hue: number, number = 0, part = 1) => {
  const beams = [90, 300, 520].map(
    (x, beam) =>
      `<polygon points="${x + 60},0 ${x + 100},0 ${x + 190 - beam * 70 + number * 9},460 ${x - 40 - beam * 50 + number * 9},460" fill="hsl(${hue + beam * 25} 80% 72%)" opacity=".35"/>`,
  )
  const players = [150, 260, 400, 510, 610]
    .filter((_, player) => (player + number) % 4)
    .map((x, player) => {
      const [at, y] = [x + ((number * 31) % 60) - 30, 400 + ((player + number) % 3) * 12]
      return `<g fill="#16121c"><circle cx="${at}" cy="${y}" r="17"/><path d="M${at - 26} 500q26-100 52 0z"/></g>`
    })
  return page(
    750,
    560,
    `<rect width="750" height="560" fill="hsl(${228 + (hue % 50)} 42% 15%)"/>${beams.join('')}<rect y="480" width="750" height="80" fill="hsl(${16 + (hue % 40)} 34% 25%)"/>${players.join('')}`,
    { part },
  )
}

/** A thing on a shelf of the warehouse, by its outlines. */
export const thingPhoto = (hue: number, shape: string) =>
  page(
    400,
    400,
    `<rect width="400" height="400" fill="hsl(${hue} 30% 93%)"/><ellipse cx="200" cy="336" rx="120" ry="14" fill="hsl(${hue} 20% 80%)"/><g fill="hsl(${hue} 48% 52%)" stroke="hsl(${hue} 50% 36%)" stroke-width="7" stroke-linejoin="round">${shape}</g>`,
  )

/** Somebody's name in a quick hand. */
export const signature = (number: number) => {
  const strokes = Array.from({ length: 5 }, (_, at) => {
    const [x, lift] = [50 + at * 58, ((number * (at + 3)) % 7) * 9]
    return `M${x} ${70 + lift / 2}q${18 + lift / 3} ${-50 + lift} 34 ${14 + lift / 2}t${20 - lift / 6} ${30 - lift}`
  })
  return page(
    400,
    180,
    `<rect width="400" height="180" fill="#fff"/><path d="${strokes.join('')}" fill="none" stroke="#1c1c22" stroke-width="5" stroke-linecap="round"/>`,
  )
}

/** The cover of a course. */
export const cover = (title: string, hue: number) =>
  page(
    480,
    320,
    `<rect width="480" height="320" fill="hsl(${hue} 55% 45%)"/><circle cx="400" cy="60" r="120" fill="hsl(${hue + 20} 70% 62%)" opacity=".5"/><rect x="40" y="230" width="${title.length * 22}" height="10" rx="5" fill="#fff" opacity=".85"/><rect x="40" y="256" width="120" height="8" rx="4" fill="#fff" opacity=".5"/>`,
  )
