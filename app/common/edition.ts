const { VITE_BASE_URL, VITE_PICTURE_URL, VITE_EDITION } = import.meta.env

const currentProject = (VITE_EDITION === 'PROJECT' ? 'PROJECT' : 'OA') as 'OA' | 'PROJECT'

/** This build's addresses, and for whom it is. */
export const edition = {
  BASE_URL: (VITE_BASE_URL as string) || '/',
  BASEImage_URL: (VITE_PICTURE_URL as string) || '/static/',
  projectId: 1,
  currentProject,
  /** Which notices it shows and counts: those of the office (0), of projects (1). */
  noticeType: currentProject === 'OA' ? '0,1' : '1',
}
