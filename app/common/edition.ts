const { VITE_BASE_URL, VITE_PICTURE_URL, VITE_EDITION } = import.meta.env

/** This build's addresses, and for whom it is. */
export const edition = {
  BASE_URL: (VITE_BASE_URL as string) || '/',
  BASEImage_URL: (VITE_PICTURE_URL as string) || '/static/',
  projectId: 1,
  currentProject: (VITE_EDITION === 'PROJECT' ? 'PROJECT' : 'OA') as 'OA' | 'PROJECT',
}
