/*
 * Takes the version from package.json, as text and as a number.
 */
import { version } from '../package.json'

export const versionName = version

const [major, minor, patch] = version.split('.').map(Number)
/** 1.1.51 is 1151, 1.2.0 is 1200. */
export const versionCode = major * 1000 + minor * 100 + patch
