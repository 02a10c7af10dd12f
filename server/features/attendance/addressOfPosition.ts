import { areaList } from '@vant/area-data'
import type { ClockPosition } from '~/model/records/attendance'
import { distance, type Point, wgs84tobd09 } from '~/model/rules/coordinates'
import centres from './regions.json'

/** Middles of districts by their codes. */
const regions = Object.entries(centres) as [code: string, at: Point][]
const [near, far] = [2000, 100_000]

const nearest = <T>(at: Point, places: T[], pointOf: (place: T) => Point) =>
  places.reduce<{ place?: T; metres: number }>(
    (best, place) => {
      const metres = distance(at, pointOf(place))
      return metres < best.metres ? { place, metres } : best
    },
    { metres: Infinity },
  )

const nameOf = (code: string) => {
  const { province_list: provinces, city_list: cities, county_list: districts } = areaList
  const names = [provinces[`${code.slice(0, 2)}0000`], cities[`${code.slice(0, 4)}00`], districts[code]]
  // Some levels only gather what belongs to no city.
  return [...new Set(names)].filter(name => name && !/^(县|.*直辖.*)$/.test(name)).join('')
}

/** A phone's position (WGS-84) in words: by the clock places around it, else by its region. An address service would stand here. */
export const addressOf = (found: Point, places: ClockPosition[]): string => {
  const at = wgs84tobd09(...found)
  const { place, metres } = nearest(at, places, ({ lon, lat }) => [Number(lon), Number(lat)])
  if (place && metres <= near) {
    const name = place.name || place.address
    return metres <= Number(place.rangeLimit)
      ? [place.address, place.name].filter(Boolean).join(' ')
      : `距${name}约${Math.round(metres / 10) * 10}米`
  }
  const region = nearest(at, regions, ([, centre]) => centre)
  if (region.place && region.metres <= far) return `${nameOf(region.place[0])}附近`
  const [lon, lat] = found.map(degrees => Math.abs(degrees).toFixed(4))
  return `${found[1] < 0 ? '南纬' : '北纬'}${lat}，${found[0] < 0 ? '西经' : '东经'}${lon}`
}
