const { VITE_AI_TOOL_URL, VITE_BASE_URL, VITE_PICTURE_URL, VITE_EDITION } = import.meta.env

/** The server that answers all requests; it ends in a slash, as does the next. */
export const serverUrl = (VITE_BASE_URL as string) || '/'
export const pictureUrl = (VITE_PICTURE_URL as string) || '/static/'

/** The one page of others that opens inside the app. */
export const aiToolUrl = (VITE_AI_TOOL_URL as string) || 'https://chat.deepseek.com'

/** This build is for the office; the other edition is for those who manage projects. */
export const isOA = VITE_EDITION !== 'PROJECT'

/** Which notices it shows and counts: those of the office (0), of projects (1). */
export const noticeTypes = isOA ? '0,1' : '1'

/** What requests name as their `projectId`: this app, not one of the projects in it. */
export const appProjectId = 1
