import type { Pages } from '~/app/pages'

export default {
  '/pages/misc/WebViewPage': () => import('./WebPage.vue'),
  '/pages/work/webviewUrl': () => import('./WebPage.vue'),
  '/pages/misc/PreviewVideoPage': () => import('./VideoPage.vue'),
  '/subpkgRoomClient/pages/boardroom/openvideo': () => import('./VideoPage.vue'),
  '/subpkg1/pages/previewFile/preViewVideo': () => import('./VideoPage.vue'),
  '/subpkg1/pages/previewFile/downLoadFile': () => import('./DownloadPage.vue'),
  '/pages/misc/DocumentPage': () => import('./DocumentPage.vue'),
  '/subpkg/pages/notice/opendocument': () => import('./OfficeDocument.vue'),
} satisfies Pages
