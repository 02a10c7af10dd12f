import confirm from '@phosphor-icons/core/regular/check.svg?raw'
import records from '@phosphor-icons/core/regular/clock-counter-clockwise.svg?raw'
import more from '@phosphor-icons/core/regular/dots-three.svg?raw'
import exportIt from '@phosphor-icons/core/regular/export.svg?raw'
import settings from '@phosphor-icons/core/regular/gear-six.svg?raw'
import add from '@phosphor-icons/core/regular/plus-circle.svg?raw'
import scan from '@phosphor-icons/core/regular/scan.svg?raw'
import layout from '@phosphor-icons/core/regular/squares-four.svg?raw'
import upload from '@phosphor-icons/core/regular/upload-simple.svg?raw'

/** What a page can have at the end of its bar. */
export const barButtons = {
  add: { icon: add, label: '更多操作' },
  more: { icon: more, label: '详情' },
  records: { icon: records, label: '记录' },
  goldenRecords: { icon: records, label: '记录', color: '#C49D62' },
  settings: { icon: settings, label: '设置' },
  scan: { icon: scan, label: '扫一扫' },
  upload: { icon: upload, label: '上传' },
  confirm: { icon: confirm, label: '提交' },
  export: { icon: exportIt, label: '导出' },
  layout: { icon: layout, label: '布局' },
}
