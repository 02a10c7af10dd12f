/** From a device's position (WGS-84) to that of the clock places (BD-09). Points are [longitude, latitude]. */
export type Point = [longitude: number, latitude: number]

const { PI, abs, asin, atan2, cos, sin, sqrt } = Math
const a = 6378245
const ee = 0.006693421622965943
const xPi = (PI * 3000) / 180

const wave = (...terms: [height: number, halfTurns: number][]) =>
  (terms.reduce((sum, [height, halfTurns]) => sum + height * sin(halfTurns * PI), 0) * 2) / 3

export const transformlat = (x: number, y: number) =>
  -100 +
  2 * x +
  3 * y +
  0.2 * y * y +
  0.1 * x * y +
  0.2 * sqrt(abs(x)) +
  wave([20, 6 * x], [20, 2 * x]) +
  wave([20, y], [40, y / 3]) +
  wave([160, y / 12], [320, y / 30])

export const transformlng = (x: number, y: number) =>
  300 +
  x +
  2 * y +
  0.1 * x * x +
  0.1 * x * y +
  0.1 * sqrt(abs(x)) +
  wave([20, 6 * x], [20, 2 * x]) +
  wave([20, x], [40, x / 3]) +
  wave([150, x / 12], [300, x / 30])

export const outOfChina = (longitude: number, latitude: number) =>
  longitude < 72.004 || longitude > 137.8347 || latitude < 0.8293 || latitude > 55.8271

export const wgs84togcj02 = (longitude: number, latitude: number): Point => {
  if (outOfChina(longitude, latitude)) return [longitude, latitude]
  const radLat = (latitude / 180) * PI
  const m = 1 - ee * sin(radLat) ** 2
  const s = sqrt(m)
  return [
    longitude + (transformlng(longitude - 105, latitude - 35) * 180) / ((a / s) * cos(radLat) * PI),
    latitude + (transformlat(longitude - 105, latitude - 35) * 180) / (((a * (1 - ee)) / (m * s)) * PI),
  ]
}

export const gcj02tobd09 = (longitude: number, latitude: number): Point => {
  const z = sqrt(longitude ** 2 + latitude ** 2) + 0.00002 * sin(latitude * xPi)
  const theta = atan2(latitude, longitude) + 0.000003 * cos(longitude * xPi)
  return [z * cos(theta) + 0.0065, z * sin(theta) + 0.006]
}

export const wgs84tobd09 = (longitude: number, latitude: number) => gcj02tobd09(...wgs84togcj02(longitude, latitude))

/** Metres between two points. */
export const distance = (one: Point, other: Point) => {
  const [[x1, y1], [x2, y2]] = [one, other].map(point => point.map(degrees => (degrees * PI) / 180))
  const part = sin((y1 - y2) / 2) ** 2 + cos(y1) * cos(y2) * sin((x1 - x2) / 2) ** 2
  const metres = 2 * asin(sqrt(part)) * 6_378_137
  return Math.round(Math.round(metres * 10_000) / 100) / 100
}
