import { drawnAsJpeg } from '../core/data/thumbnails'

/** `part` of its size: a small copy travels with a message. */
const page = (width: number, height: number, inner: string, { part = 1 } = {}) =>
  drawnAsJpeg(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width * part}" height="${height * part}">${inner}</svg>`,
  )

/** A picture is drawn where no font is: the strokes of each character, in a square of 100. */
const strokes = {
  周: 'M22 14V58Q21 80 10 93M22 14H80V86Q80 93 69 90M36 32H66M51 22V46M34 46H68M38 61H64V80H38Z',
  年: 'M33 8Q26 24 13 35M28 23H85M30 44H79M30 44V67M8 67H92M57 23V96',
  音: 'M50 5V17M18 19H82M35 25L39 36M65 25L61 36M8 41H92M29 54H71V93H29ZM29 73H71',
  乐: 'M73 9Q50 18 27 20Q25 36 20 49H84M53 32V87Q53 95 41 90M34 61Q28 75 15 85M68 61Q77 71 87 83',
  会: 'M50 7Q35 32 8 47M50 7Q66 32 92 47M32 49H68M17 64H83M46 64Q37 79 27 88H75M64 76Q74 83 81 94',
}
/** What a concert is announced by. */
export const poster = (part = 1) => {
  const title = Object.values(strokes).map(
    (path, at) => `<path transform="translate(${34 + at * 100} 150)" d="${path}"/>`,
  )
  const strings = [0, 1, 2, 3].map(at => `<path d="M${268 + at * 8} 330V640" stroke="#f6e3b4" stroke-width="1.5"/>`)
  return page(
    560,
    750,
    `<rect width="560" height="750" fill="#7a1420"/><circle cx="280" cy="520" r="250" fill="#c8382e"/><circle cx="280" cy="520" r="180" fill="#e0a33c" opacity=".55"/>
    <g fill="none" stroke="#f9dc93" stroke-width="8" stroke-linecap="round" stroke-linejoin="round">${title.join('')}</g>
    <path d="M280 400c-62 0-76 52-58 86 8 16 8 30-4 46-30 42-10 118 62 118s92-76 62-118c-12-16-12-30-4-46 18-34 4-86-58-86z" fill="#5a2413"/><path d="M268 300h24v130h-24z" fill="#2b110b"/>${strings.join('')}
    <path d="M70 690H490" stroke="#f9dc93" stroke-width="3"/>`,
    { part },
  )
}

/** The rows of the house before the curtain, as the last ones come in. */
export const housePhoto = (number = 0) => {
  const rows = [0, 1, 2, 3].map(row =>
    Array.from({ length: 9 - row }, (_, seat) => {
      const [x, y, size] = [40 + row * 22 + seat * (84 + row * 5), 330 + row * 62, 30 + row * 5]
      const guest =
        (seat * 3 + row + number) % 4 ? `<circle cx="${x}" cy="${y - size}" r="${size * 0.52}" fill="#2a2029"/>` : ''
      return `${guest}<rect x="${x - size}" y="${y - size * 0.5}" width="${size * 2}" height="${size * 2}" rx="12" fill="hsl(352 52% ${24 + row * 4}%)"/>`
    }).join(''),
  )
  const folds = Array.from(
    { length: 15 },
    (_, at) => `<path d="M${at * 52} 0V270" stroke="#641a28" stroke-width="14"/>`,
  )
  return page(
    750,
    560,
    `<rect width="750" height="560" fill="#1d1518"/><rect width="750" height="270" fill="#952236"/>${folds.join('')}<rect y="262" width="750" height="14" fill="#c99a45"/>${rows.join('')}`,
  )
}
/** A grand piano with its player, at a rehearsal. */
export const pianoPhoto = (hue: number, number = 0, part = 1) =>
  page(
    750,
    560,
    `<rect width="750" height="560" fill="hsl(${hue} 26% 82%)"/><rect y="410" width="750" height="150" fill="hsl(28 42% 56%)"/>
    ${[60, 250, 440, 630].map(x => `<rect x="${x + (number % 3) * 12}" y="50" width="110" height="210" fill="hsl(${hue} 40% 93%)"/>`).join('')}
    <path d="M250 300h360q50 0 50 46v24H250z" fill="#17151a"/><path d="M290 296L600 120q40 90 20 176z" fill="#2b2830"/><path d="M270 370v100M630 370v100M470 370v90" stroke="#17151a" stroke-width="14"/><rect x="222" y="330" width="60" height="14" fill="#f7f4ec"/>
    <circle cx="150" cy="230" r="30" fill="#3a2a26"/><path d="M112 400q-6-130 40-134 34 4 40 58l48 6v18l-66 2-8 50z" fill="hsl(${(hue + 180) % 360} 34% 36%)"/><rect x="96" y="400" width="90" height="16" fill="#17151a"/><path d="M110 416v60M172 416v60" stroke="#17151a" stroke-width="8"/>`,
    { part },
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
