/*
 * Finds the picture and background of a notice by its code, and the organization whose notices are
 * asked for. iconOf sends project approvals to projectIcon, which follows the theme, and looks up
 * the others in a fixed table.
 */
import { pictureUrl } from '~/app/common/buildSettings'
import { themeNow } from '~/app/common/theme'
import { storage } from '~/app/frame/storage'

const icons: Record<string, string> = {
  APPROVAL: 'shenpi',
  CLOCKED: 'daka',
  BULLETIN: 'gonggao',
  MEETINGROOM: 'hys',
  ITINERARY: 'hys',
  STAFFASSISTANT: 'renshi',
  APPLICATION: 'shenqing',
  NOTICE: 'xxtongzhi',
  MEETINGINVITATION: 'huiyiyaoqing',
  SYSTEMNOTICE: 'btongzhi',
}
/**
 * Full codes such as RISKAPPROVAL; plain APPROVAL is not among them and has its own icon.
 */
const projects = ['CONTRACT', 'ARCHIVES', 'RISK', 'DAILY', 'PERSONNEL', 'FINANCIAL', 'PROGRESS', 'PROJECT'].map(
  it => `${it}APPROVAL`,
)

export const entrance = (name: string) => `${pictureUrl}entranceIcon/${name}.png`

/** Approvals of projects wear the colour of the theme. */
export const projectIcon = () =>
  themeNow() === 'themeproject'
    ? { picture: entrance('projectshenpi'), backdrop: '#4D56E7' }
    : { picture: entrance('tyshenpi'), backdrop: '#C49D62' }

export const iconOf = (code: string): { picture?: string; backdrop?: string } => {
  if (projects.includes(code)) return projectIcon()
  // An unknown code has no picture, instead of an address ending in undefined.png.
  return { picture: icons[code] && entrance(icons[code]), backdrop: code === 'NOTICE' ? '#E9B462' : undefined }
}

/** Whoever belongs nowhere yet sees the notices that are for them alone. */
export const place = () =>
  storage.get('isRealName') && storage.get('ifBelongToEnterprise')
    ? { organizationId: storage.get('OrganizingId') }
    : {}
