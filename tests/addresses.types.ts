import { openPage, relaunch, replacePage, switchTab, usePageQuery } from '~/app/frame/pages'
import { to } from '~/app/features/notices/noticeCards'

/** Never run: the compiler must refuse each line under its mark, or the types check fails. */
export const refused = () => {
  void openPage('/subpkg/pages/notice/noticedetail', { id: 1 })
  // @ts-expect-error no page has this address
  void openPage('/subpkg/pages/notice/noticedetails', { id: 1 })
  // @ts-expect-error the query is missing
  void openPage('/subpkg/pages/notice/noticedetail')
  // @ts-expect-error a key is missing
  void openPage('/subpkg/pages/personnel/addpayroll', { name: '' })
  // @ts-expect-error a key is misspelt
  void replacePage('/subpkg1/pages/inspection/ordinary/index', { copyindex: 3 })
  // @ts-expect-error the page takes nothing
  void openPage('/subpkg/pages/setup/setup', { id: 1 })
  // @ts-expect-error no page has this address
  void switchTab('/pages/my')
  // @ts-expect-error no page has this address
  void relaunch('login')
  // @ts-expect-error the page isn't given this
  void usePageQuery<'/subpkg/pages/notice/noticedetail'>().type
  // @ts-expect-error a key is misspelt, whatever the notice holds
  to('/subpkg/pages/personnel/payrolldetail', { id: 1, noticeId: 2 })
}
