/** Every picture of the static-resource server by its path there: which drawing of the icon set, in which colour. */

export const gold = '#C4934A'
/**
 * The tables below read these colours while the module loads, so they have to stand above them: a
 * `const` read before its line throws. One change here recolours each entry that names the
 * constant, but none that spells out a hex value of its own, as the file types do. This one tints
 * entries of `tiles` only.
 */
const blue = '#4C7DD9'
/**
 * Besides its menu tiles it marks what went well: `clock-ok`, `yihexiao` and `tongguo`. The disc
 * that answers a call and the sheets among the file types have greens of their own, which don't
 * follow a change made here.
 */
const green = '#3C9D72'
/**
 * In `glyphs` it stands only for `clock-nook`, the counterpart of the green `clock-ok`; the other
 * uses are menu tiles, where it is one tint among several and warns of nothing. The disc that
 * hangs up has its own red, `#E5484D`.
 */
const red = '#D96459'
/**
 * Used by `tiles` alone. There a tint mainly tells neighbours apart: in `second/leave` the five
 * entries have five different ones, so a new entry is best given a colour that its folder doesn't
 * show yet.
 */
const violet = '#8067C9'
/**
 * Used by `tiles` alone. The file type `image` in `glyphs` has the same value written out,
 * `#2E9AA8`: whoever changes this one and wants both to match has to change that one, too.
 */
const teal = '#2E9AA8'
/**
 * The colour of what isn't chosen: `selsect` is a grey outline, while `selsects` and `selsectsh`
 * are the same funnel, filled, in indigo and in gold. The three `sanjiao` carets differ by colour
 * alone, as all of them are filled.
 */
export const grey = '#999999'
/**
 * Exported, as are gold, grey and indigo: other modules can import these four, so a change may
 * reach further than the tables here. The colours without `export` can be judged by this module
 * alone.
 */
export const brown = '#826437'
/**
 * The counterpart of gold where one glyph is needed twice: `tyshenpi` and `projectshenpi` are both
 * a `seal-check`, `department` and `departmentProject` both a `tree-structure`. Only the tint
 * tells such a pair apart, so the two colours have to stay clearly different.
 */
export const indigo = '#4D56E7'
/**
 * As ink it needs a darker ground behind it, which `glyphs` doesn't bring along: `copy` and `del`
 * can't be seen on a white page. In `discs` it serves both ways, as the ink on coloured or glassy
 * grounds and as the ground below the dark ink `#26231F`.
 */
const white = '#FFFFFF'

/**
 * The order matters and the compiler can't guard it: both parts are strings, so `[gold, 'stamp']`
 * would pass the type check and ask for an icon called `#C4934A`. The labels only help whoever
 * reads. The icon is a name within the icon set, not a path, and several entries may share it, as
 * `shenpi` and `yongzhang` share `stamp`.
 */
type Tinted = [icon: string, tint: string]
/**
 * Spreads `Tinted`, so an entry has two or three parts: `['tree-structure', gold]` leaves the
 * style undefined, and whoever draws it has to choose one, while `['copy', white, 'regular']` asks
 * for a thin outline. Other words than these two don't compile. `tiles` takes `Tinted` instead, so
 * a style written there is an error.
 */
type Drawing = [...Tinted, style?: 'regular' | 'fill']

/** Joins folders and names. Its calls are marked as pure: a page that needs one table doesn't load them all. */
const paths = <T>(folders: Record<string, Record<string, T>>): Record<string, T> =>
  Object.fromEntries(Object.entries(folders).flatMap(([folder, entries]) => Object.entries(entries).map(([name, entry]) => [`${folder}/${name}`, entry])))

/** Entries of menus: a glyph on a soft ground of its own tint. */
export const tiles = /* @__PURE__ */ paths<Tinted>({
  entranceIcon: {
    kehulianxi: ['address-book', blue],
    lizhijicheng: ['hand-arrow-up', violet],
    daka: ['fingerprint', gold],
    shenpi: ['stamp', red],
    huibao: ['presentation-chart', teal],
    gonggao: ['megaphone', gold],
    renshi: ['identification-card', blue],
    hys: ['projector-screen', green],
    huiyiyaoqing: ['calendar-plus', violet],
    xiangmuguanli: ['kanban', teal],
    zhineng: ['user-gear', red],
    datacenter: ['cloud', blue],
    shujuzhongxin: ['chart-pie-slice', violet],
    shenqing: ['note-pencil', green],
    xxtongzhi: ['bell-ringing', gold],
    btongzhi: ['bell', gold],
    tyshenpi: ['seal-check', gold],
    projectshenpi: ['seal-check', indigo],
  },
  other: {
    xunjian: ['path', green],
    guzhangbaoxiu: ['wrench', red],
    hexiao: ['qr-code', teal],
    xjguanli: ['clipboard-text', violet],
    cangku: ['warehouse', gold],
    deepseek: ['sparkle', blue],
    dianwei: ['map-pin', red],
    luxian: ['path', green],
    renwu: ['list-checks', blue],
    jilu: ['clock-counter-clockwise', gold],
    ruzhi: ['user-plus', green],
    zhuanzhen: ['user-check', blue],
    lizhi: ['user-minus', red],
    gongzi: ['money-wavy', gold],
    jiaqi: ['island', teal],
    exl: ['microsoft-excel-logo', green],
  },
  'second/leave': {
    qingjia: ['calendar-minus', gold],
    chuchai: ['airplane-tilt', blue],
    waichu: ['person-simple-walk', green],
    jiaban: ['moon-stars', violet],
    buka: ['clock-clockwise', red],
  },
  'second/apply': {
    gongwen: ['file-text', blue],
    yongche: ['car', teal],
    yongzhang: ['stamp', red],
    lingyong: ['package', violet],
    churu: ['barricade', gold],
    baoxiao: ['receipt', gold],
    feiyong: ['coins', green],
    fukuan: ['credit-card', blue],
    hetong: ['signature', violet],
    caigou: ['shopping-cart', red],
    huodong: ['confetti', teal],
    diaodong: ['user-switch', violet],
    zhaopin: ['users-three', gold],
    jixiao: ['chart-line-up', teal],
  },
  report: {
    baogao: ['notebook', gold],
    caigou: ['article', blue],
    yybg: ['storefront', green],
    baifang: ['handshake', violet],
    dengluxingxi: ['identification-badge', teal],
    xiaoshouqushi: ['chart-line-up', red],
    yanchu: ['microphone-stage', violet],
    piaofang: ['ticket', gold],
  },
  'image/partyBuilding': {
    partyCommittee: ['flag-banner', red],
    disciplineInspection: ['scales', gold],
    laborUnion: ['handshake', red],
    text: ['text-t', gold],
    dan: ['radio-button', blue],
    duo: ['check-square', green],
    image: ['image', teal],
    file: ['paperclip', violet],
  },
  'image/equipment': {
    xuexi: ['book-open-text', red],
    save: ['folders', gold],
    jiaofei: ['hand-coins', green],
    guanli: ['chalkboard-teacher', blue],
    link: ['link', blue],
    ziyuan: ['books', gold],
    peixun: ['graduation-cap', red],
    zujiankecheng: ['puzzle-piece', green],
  },
  'image/equipmenticon': {
    SmartAirCondition: ['snowflake', blue],
    SmartHeat: ['thermometer-hot', red],
    SmartTemperatureControl: ['thermometer-simple', teal],
    SmartPower: ['lightning', gold],
    SmartPipeline: ['gauge', violet],
    IntelligentFirefight: ['fire-extinguisher', red],
    IntelligentMonitor: ['security-camera', blue],
    SmartAccessControl: ['door-open', green],
    WaterLevel: ['waves', blue],
    SmartStop: ['power', gold],
    AbortionInformation: ['footprints', teal],
  },
})

/** The project hub has these once for each theme, below `project/` and `project/brandColor/`. */
export const hub = {
  project: 'kanban',
  contract: 'signature',
  schedule: 'chart-bar-horizontal',
  finance: 'coins',
  personnel: 'users-three',
  log: 'notebook',
  risk: 'warning',
  record: 'archive',
}

/** Tab bars name two pictures for each entry: the plain one and the chosen one. */
export const tabs: [folder: string, icon: string, plain: string, chosen: string, tint?: string][] = [
  ['tabber', 'chat-circle-dots', 'xiaoxi', 'checkedXiaoxi'],
  ['tabber', 'squares-four', 'work', 'checkedWork'],
  ['tabber', 'address-book', 'address', 'checkedAddress'],
  ['tabber', 'user', 'my', 'checkedMy'],
  ['tabber', 'fingerprint', 'daka', 'dakas'],
  ['tabber', 'note-pencil', 'shenqin', 'shenqins'],
  ['tabber', 'chart-pie-slice', 'tongji', 'tongjis'],
  ['tabber', 'sliders-horizontal', 'guanli', 'guanlis'],
  ['approvaltabbar', 'note-pencil', 'w1', 'a1'],
  ['approvaltabbar', 'stamp', 'w2', 'a2'],
  ['approvaltabbar', 'paper-plane-tilt', 'w3', 'a3'],
  ['reporttabbar', 'pencil-simple-line', 'w1', 'r1'],
  ['reporttabbar', 'book-open-text', 'w2', 'r2'],
  ['reporttabbar', 'chart-pie-slice', 'w3', 'r3'],
  ['reporttabbar', 'sliders-horizontal', 'w4', 'r4'],
  ['stafftabbar', 'house', 'w1', 's1', '#C49D62'],
  ['stafftabbar', 'user', 'w2', 's2', '#C49D62'],
  ['disktabbar', 'folder', 'w1', 's1'],
  ['disktabbar', 'images', 'w2', 's2'],
  ['formtabbar', 'note-pencil', 'w1', 's1'],
  ['formtabbar', 'chart-bar', 'w2', 's2'],
  ['formtabbar', 'plus-circle', 'w3', 's3'],
  ['learntabbar', 'book-open', 'w1', 's1'],
  ['learntabbar', 'broadcast', 'w2', 's2'],
  ['learntabbar', 'chalkboard-teacher', 'w3', 's3'],
  ['learntabbar', 'certificate', 'w4', 's4'],
]

/**
 * Single glyphs without the tile's ground. `paths` makes flat keys with no ending: the name `pdf`
 * in the folder `image/filetypes` becomes `image/filetypes/pdf`. Some folders, such as `other` and
 * `report`, stand in `tiles` as well, but no path is in both tables; a new name should be looked
 * up there first, so that one path keeps one drawing. The type argument has each entry checked as
 * a `Drawing`. The result's keys are plain strings, though, so the compiler won't notice a
 * mistyped path where the table is read.
 */
export const glyphs = /* @__PURE__ */ paths<Drawing>({
  other: {
    jigouMy: ['buildings', gold],
    jigousq: ['user-plus', gold],
    shiming: ['identification-card', gold],
    gongziMy: ['money-wavy', gold],
    renlian: ['scan-smiley', gold],
    settingyMy: ['gear-six', gold],
    banben: ['arrow-circle-up', gold],
    tuichu: ['sign-out', gold],
    yinsi: ['shield-check', gold],
    zhuti: ['palette', gold],
    chehui: ['arrow-u-up-left', white, 'regular'],
    yinyong: ['quotes', white, 'regular'],
    copy: ['copy', white, 'regular'],
    del: ['trash', white, 'regular'],
    zzjg: ['tree-structure', gold],
    sp: ['stamp', gold],
    spCopy: ['paper-plane-tilt', gold],
    'clock-dingwei': ['gps', grey],
    'clock-nook': ['warning-circle', red],
    'clock-ok': ['check-circle', green],
    'waichu-location': ['map-pin', gold],
    hexiaoqr: ['qr-code', '#CFCAC2', 'regular'],
    yihexiao: ['seal-check', green],
  },
  project: {
    selsect: ['funnel', grey, 'regular'],
    selsects: ['funnel', indigo, 'fill'],
    selsectsh: ['funnel', gold, 'fill'],
    sanjiao: ['caret-down', grey, 'fill'],
    sanjiaos: ['caret-down', indigo, 'fill'],
    sanjiaosh: ['caret-down', gold, 'fill'],
  },
  'image/filetypes': {
    ai: ['pen-nib', '#E08A1E', 'fill'],
    apk: ['android-logo', '#4CAF50', 'fill'],
    archive: ['file-zip', '#B98A2F', 'fill'],
    audio: ['file-audio', '#8E5BD0', 'fill'],
    excel: ['file-xls', '#1F8A4C', 'fill'],
    exe: ['app-window', '#5B6B7F', 'fill'],
    image: ['file-image', '#2E9AA8', 'fill'],
    ipa: ['apple-logo', '#5B6B7F', 'fill'],
    pdf: ['file-pdf', '#D64541', 'fill'],
    ppt: ['file-ppt', '#D9622B', 'fill'],
    psd: ['paint-brush', '#2F6FD0', 'fill'],
    unknow: ['file', '#9AA0A6', 'fill'],
    video: ['file-video', '#C2456F', 'fill'],
    word: ['file-doc', '#2F62C9', 'fill'],
  },
  'image/fileIcon': {
    project: ['folder', gold, 'fill'],
    video: ['file-video', '#C2456F', 'fill'],
    exl: ['file-xls', '#1F8A4C', 'fill'],
    pdf: ['file-pdf', '#D64541', 'fill'],
    zip: ['file-zip', '#B98A2F', 'fill'],
    text: ['file-text', '#2F62C9', 'fill'],
    gone: ['image-broken', '#9AA0A6', 'fill'],
  },
  // Named for what the film does, drawn for what a tap does.
  'image/equipmenticon': { play: ['pause-circle', gold], pause: ['play-circle', gold] },
  'image/av': { av_minimize: ['arrows-in-simple', white, 'regular'] },
  approvaltabbar: {
    // They stand on a disc in the colour of the theme.
    app: ['stamp', white, 'fill'],
    copy: ['paper-plane-tilt', white, 'fill'],
  },
  report: { tongguo: ['check-circle', green, 'fill'] },
  oaicon: { moren: ['user-circle', gold] },
  addressbook: { department: ['tree-structure', gold], departmentProject: ['tree-structure', indigo] },
  first: { xcx: ['qr-code', '#26231f', 'regular'] },
})

/**
 * The white from above with a fourth pair of digits for its opacity: 2E is 46 of 255, about 18
 * percent, so the call's picture shines through. Whatever draws the discs has to understand eight
 * digits. In `discs` it is a ground only, with white ink: `av_mute` has it, and `av_mute_hover`
 * turns to dark ink on full white. Made much denser, it would swallow the white ink and blur the
 * difference between the two.
 */
const glass = '#FFFFFF2E'

/** Round buttons on the dark ground of a call. What differs from the usual stands out in white. */
export const discs: Record<string, [icon: string, ink: string, ground: string]> = {
  'image/av/av_hang_up': ['phone-disconnect', white, '#E5484D'],
  'image/av/av_video_answer': ['phone', white, '#2F9E68'],
  'image/av/av_float_audio': ['phone-transfer', white, glass],
  'image/av/av_camera': ['camera-rotate', white, glass],
  'image/av/av_mute': ['microphone', white, glass],
  'image/av/av_mute_hover': ['microphone-slash', '#26231F', white],
  'image/av/nojingyin': ['microphone', white, glass],
  'image/av/jingying': ['microphone-slash', '#26231F', white],
  'image/av/av_conference_video': ['video-camera', white, glass],
  'image/av/av_conference_video_mute': ['video-camera-slash', '#26231F', white],
  'image/av/waifang': ['speaker-high', '#26231F', white],
  'image/av/nowaifang': ['speaker-slash', white, glass],
  'image/av/add': ['user-plus', white, glass],
}

/** What stands in place of a list or a task when there is none: a thing, and a small one beside it. */
export const scenes: Record<string, [thing: string, beside: string]> = {
  'empty/messages': ['chats-circle', 'moon-stars'],
  'empty/search': ['binoculars', 'question'],
  'empty/offline': ['wifi-slash', 'plugs'],
  'empty/nothing': ['coffee', 'leaf'],
  'empty/pictures': ['images', 'leaf'],
  'empty/customers': ['address-book', 'handshake'],
  'clockState/rule': ['compass', 'question'],
  'clockState/nodaka': ['couch', 'sun-horizon'],
  'other/shift': ['calendar-blank', 'clock'],
  'other/nodata': ['chart-bar', 'lock-key'],
  'other/nosearch': ['binoculars', 'question'],
  'report/zanwusousuo': ['binoculars', 'question'],
  'report/缺省页_暂无搜索': ['binoculars', 'question'],
  'report/zanwushenpi': ['stamp', 'check-circle'],
  'report/zanwuduanxing': ['notebook', 'pencil-simple'],
  'report/zanwuhuyi': ['projector-screen', 'calendar-blank'],
  'report/zanwujiaofei': ['receipt', 'coins'],
  'image/partyBuilding/nolist': ['folder-open', 'leaf'],
}

/** Stickers by their names. */
export const stickers = /* @__PURE__ */ paths<string>({
  'expression/face': {
    666: 'call-me-hand', Emm: 'expressionless-face', 亲亲: 'face-blowing-a-kiss', 傲慢: 'face-with-raised-eyebrow', 再见: 'waving-hand',
    加油: 'flexed-biceps', 发呆: 'face-without-mouth', 发怒: 'pouting-face', 可怜: 'pleading-face', 右哼哼: 'face-with-diagonal-mouth',
    叹气: 'face-exhaling', 吃瓜: 'watermelon', 吐: 'face-vomiting', 呲牙: 'beaming-face-with-smiling-eyes', 咒骂: 'face-with-symbols-on-mouth',
    哇: 'star-struck', 嘘: 'shushing-face', 嘿哈: 'oncoming-fist', 困: 'sleeping-face', 坏笑: 'smirking-face', 大哭: 'loudly-crying-face',
    天啊: 'astonished-face', 失望: 'disappointed-face', 奸笑: 'smiling-face-with-horns', 好的: 'saluting-face', 委屈: 'face-holding-back-tears',
    害羞: 'smiling-face-with-hearts', 尴尬: 'grinning-face-with-sweat', 得意: 'smiling-face-with-sunglasses', 快哭了: 'sad-but-relieved-face',
    恐惧: 'face-screaming-in-fear', 悠闲: 'teacup-without-handle', 惊恐: 'fearful-face', 惊讶: 'face-with-open-mouth',
    愉快: 'smiling-face-with-smiling-eyes', 憨笑: 'grinning-squinting-face', 打脸: 'face-with-head-bandage', 抓狂: 'tired-face',
    抠鼻: 'pig-nose', 捂脸: 'person-facepalming', 撇嘴: 'slightly-frowning-face', 擦汗: 'anxious-face-with-sweat', 敲打: 'hammer',
    无语: 'neutral-face', 旺柴: 'dog-face', 晕: 'face-with-spiral-eyes', 机智: 'nerd-face', 汗: 'downcast-face-with-sweat', 流泪: 'crying-face',
    生病: 'face-with-thermometer', 疑问: 'thinking-face', 白眼: 'unamused-face', 皱眉: 'worried-face', 破涕为笑: 'face-with-tears-of-joy',
    社会社会: 'folded-hands', 笑脸: 'grinning-face', 翻白眼: 'face-with-rolling-eyes', 脸红: 'flushed-face', 苦涩: 'smiling-face-with-tear',
    裂开: 'melting-face', 让我看看: 'face-with-monocle', 调皮: 'squinting-face-with-tongue', 鄙视: 'thumbs-down', 闭嘴: 'zipper-mouth-face',
    阴险: 'angry-face-with-horns', 难过: 'pensive-face', 骷髅: 'skull', 鼓掌: 'clapping-hands',
  },
  'expression/gesture': {
    OK: 'ok-hand', 勾引: 'backhand-index-pointing-up', 合十: 'folded-hands', 弱: 'thumbs-down', 抱拳: 'left-facing-fist', 拥抱: 'hugging-face', 握手: 'handshake', 胜利: 'victory-hand',
  },
  'expression/other': {
    便便: 'pile-of-poo', 凋谢: 'wilted-flower', 咖啡: 'hot-beverage', 啤酒: 'clinking-beer-mugs', 嘴唇: 'kiss-mark', 太阳: 'sun-with-face',
    心碎: 'broken-heart', 月亮: 'crescent-moon', 炸弹: 'bomb', 爱心: 'red-heart', 玫瑰: 'rose', 菜刀: 'kitchen-knife', 蛋糕: 'birthday-cake',
  },
  'expression/animal': { 发抖: 'cold-face', 猪头: 'pig-face', 跳跳: 'frog' },
  'expression/blessing': { 庆祝: 'party-popper', 烟花: 'fireworks', 爆竹: 'firecracker', 礼物: 'wrapped-gift', 福: 'red-paper-lantern', 红包: 'red-envelope' },
})

/** Stickers that say what their name says, and the face that says it. */
export const captions = /* @__PURE__ */ paths<string>({
  'sticker/b': {
    'B数，没有，我很膨胀': 'smiling-face-with-sunglasses',
    '有没有B数，你心里没有点B数吗': 'face-with-raised-eyebrow',
    心里没有一点B数吗: 'thinking-face',
    委屈地哭了起来: 'loudly-crying-face',
    心里难道没有一点B数吗: 'face-with-monocle',
    自己心里没有一点B数吗: 'unamused-face',
    你以前不是这样子的: 'face-holding-back-tears',
    '宝宝委屈，但宝宝不说': 'pleading-face',
    '宝宝心里苦，但宝宝说了': 'crying-face',
  },
})
