/*
 * Ties addresses of pages to a text, a function that imports the component and, for one, further
 * options. `Queries` says what each address takes, is merged into the `Addresses` of the frame,
 * and has the table checked against it by `satisfies`.
 */
import type { FinishedLesson } from '~/app/common/finishedLesson'
import type { Cache, FileRecord } from '~/app/common/openedFiles'
import type { PagesOf } from '~/app/pages'

/**
 * Addresses that share `VideoPage.vue` name the other's key as undefined, so that `url` and `data`
 * can both be read from a union of their queries.
 */
interface Queries {
  '/pages/misc/WebViewPage': { url: string }
  '/pages/work/webviewUrl': { url: string }
  '/pages/misc/PreviewVideoPage': { url: string | undefined; data?: undefined }
  '/subpkgRoomClient/pages/boardroom/openvideo': { url: string; data?: undefined }
  '/subpkg1/pages/previewFile/preViewVideo': { data: { url: string }; url?: undefined }
  '/subpkg1/pages/previewFile/downLoadFile': { data: FileRecord; cache?: Cache; section?: FinishedLesson }
  '/pages/misc/DocumentPage': { path: string; name?: string }
  '/subpkg/pages/notice/opendocument': { url_: string }
}
declare module '~/app/frame/pages' {
  interface Addresses extends Queries {}
}

/**
 * Imports stand inside functions, so a component's code is fetched only when its page asks for it.
 */
export default {
  '/pages/misc/WebViewPage': ['页面加载中...', () => import('./WebPage.vue')],
  '/pages/work/webviewUrl': ['', () => import('./WebPage.vue')],
  '/pages/misc/PreviewVideoPage': ['视频预览', () => import('./VideoPage.vue')],
  '/subpkgRoomClient/pages/boardroom/openvideo': ['', () => import('./VideoPage.vue')],
  '/subpkg1/pages/previewFile/preViewVideo': ['视频预览', () => import('./VideoPage.vue'), { look: 'white' }],
  '/subpkg1/pages/previewFile/downLoadFile': ['文件下载', () => import('./DownloadPage.vue')],
  '/pages/misc/DocumentPage': ['', () => import('./DocumentPage.vue')],
  '/subpkg/pages/notice/opendocument': ['查看文档', () => import('./OfficeDocument.vue')],
} satisfies PagesOf<Queries>
