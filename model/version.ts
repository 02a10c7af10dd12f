import { version } from '../package.json'

export const versionName = version

/** 1.1.51 is 1151. */
export const versionCode = Number(version.replaceAll('.', ''))
