/** Every picture of the static-resource server by its path there: which drawing of the icon set, in which colour. */

const gold = '#C4934A'
const blue = '#4C7DD9'
const green = '#3C9D72'
const red = '#D96459'
const violet = '#8067C9'
const teal = '#2E9AA8'
const grey = '#999999'
const brown = '#826437'
const indigo = '#4D56E7'
const white = '#FFFFFF'

type Tinted = [icon: string, tint: string]
type Drawing = [...Tinted, style?: 'regular' | 'fill']

/** Marked as pure, so that a page which needs one table does not load them all. */
/* @__NO_SIDE_EFFECTS__ */
const under = <T>(folder: string, entries: Record<string, T>) =>
  Object.fromEntries(Object.entries(entries).map(([name, entry]) => [`${folder}/${name}`, entry]))

const inTint = (tint: string, icons: Record<string, string>) =>
  Object.fromEntries(Object.entries(icons).map(([name, icon]): [string, Tinted] => [name, [icon, tint]]))

const hub = {
  project: 'kanban',
  contract: 'signature',
  schedule: 'chart-bar-horizontal',
  finance: 'coins',
  personnel: 'users-three',
  log: 'notebook',
  risk: 'warning',
  record: 'archive',
}

/** Entries of menus: a glyph on a soft ground of its own tint. */
export const tiles: Record<string, Tinted> = {
  ...under<Tinted>('entranceIcon', {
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
    shenqing: ['note-pencil', green],
    xxtongzhi: ['bell-ringing', gold],
    btongzhi: ['bell', gold],
    tyshenpi: ['seal-check', gold],
    projectshenpi: ['seal-check', indigo],
  }),
  ...under<Tinted>('other', {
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
  }),
  ...under<Tinted>('second/leave', {
    qingjia: ['calendar-minus', gold],
    chuchai: ['airplane-tilt', blue],
    waichu: ['person-simple-walk', green],
    jiaban: ['moon-stars', violet],
    buka: ['clock-clockwise', red],
  }),
  ...under<Tinted>('report', {
    baogao: ['notebook', gold],
    caigou: ['article', blue],
    yybg: ['storefront', green],
    baifang: ['handshake', violet],
    dengluxingxi: ['identification-badge', teal],
    xiaoshouqushi: ['chart-line-up', red],
    yanchu: ['microphone-stage', violet],
    piaofang: ['ticket', gold],
  }),
  ...under<Tinted>('image/partyBuilding', {
    partyCommittee: ['flag-banner', red],
    disciplineInspection: ['scales', gold],
    laborUnion: ['handshake', red],
    text: ['text-t', gold],
    dan: ['radio-button', blue],
    duo: ['check-square', green],
    image: ['image', teal],
    file: ['paperclip', violet],
  }),
  ...under<Tinted>('image/equipment', {
    xuexi: ['book-open-text', red],
    save: ['folders', gold],
    jiaofei: ['hand-coins', green],
    guanli: ['chalkboard-teacher', blue],
    link: ['link', blue],
    ziyuan: ['books', gold],
    peixun: ['graduation-cap', red],
    zujiankecheng: ['puzzle-piece', green],
  }),
  ...under<Tinted>('image/equipmenticon', {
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
  }),
  ...under('project', inTint(indigo, hub)),
  ...under('project/brandColor', inTint(gold, hub)),
}

/** Tab bars name two pictures for each entry: the plain one and the chosen one. */
const tab = (icon: string, plain: string, chosen: string, tint = brown): Record<string, Drawing> => ({
  [plain]: [icon, grey, 'regular'],
  [chosen]: [icon, tint, 'fill'],
})

export const glyphs: Record<string, Drawing> = {
  ...under('tabber', {
    ...tab('chat-circle-dots', 'xiaoxi', 'checkedXiaoxi'),
    ...tab('squares-four', 'work', 'checkedWork'),
    ...tab('address-book', 'address', 'checkedAddress'),
    ...tab('user', 'my', 'checkedMy'),
    ...tab('fingerprint', 'daka', 'dakas'),
    ...tab('note-pencil', 'shenqin', 'shenqins'),
    ...tab('chart-pie-slice', 'tongji', 'tongjis'),
    ...tab('sliders-horizontal', 'guanli', 'guanlis'),
  }),
  ...under('approvaltabbar', {
    ...tab('note-pencil', 'w1', 'a1'),
    ...tab('stamp', 'w2', 'a2'),
    ...tab('paper-plane-tilt', 'w3', 'a3'),
    // They stand on a disc in the colour of the theme.
    app: ['stamp', white, 'fill'],
    copy: ['paper-plane-tilt', white, 'fill'],
  }),
  ...under('reporttabbar', {
    ...tab('pencil-simple-line', 'w1', 'r1'),
    ...tab('book-open-text', 'w2', 'r2'),
    ...tab('chart-pie-slice', 'w3', 'r3'),
    ...tab('sliders-horizontal', 'w4', 'r4'),
  }),
  ...under('stafftabbar', {
    ...tab('house', 'w1', 's1', '#C49D62'),
    ...tab('user', 'w2', 's2', '#C49D62'),
  }),
  ...under<Drawing>('other', {
    jigouMy: ['buildings', gold],
    jigousq: ['user-plus', gold],
    shiming: ['identification-card', gold],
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
  }),
  ...under<Drawing>('project', {
    selsect: ['funnel', grey, 'regular'],
    selsects: ['funnel', indigo, 'fill'],
    selsectsh: ['funnel', gold, 'fill'],
    sanjiao: ['caret-down', grey, 'fill'],
    sanjiaos: ['caret-down', indigo, 'fill'],
    sanjiaosh: ['caret-down', gold, 'fill'],
  }),
  ...under<Drawing>('image/filetypes', {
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
  }),
  ...under<Drawing>('image/fileIcon', {
    project: ['folder', gold, 'fill'],
    video: ['file-video', '#C2456F', 'fill'],
    exl: ['file-xls', '#1F8A4C', 'fill'],
    pdf: ['file-pdf', '#D64541', 'fill'],
    zip: ['file-zip', '#B98A2F', 'fill'],
    text: ['file-text', '#2F62C9', 'fill'],
  }),
  'image/equipmenticon/play': ['play-circle', gold],
  'image/equipmenticon/pause': ['pause-circle', gold],
  'image/av/av_minimize': ['arrows-in-simple', white, 'regular'],
  'report/tongguo': ['check-circle', green, 'fill'],
  'oaicon/moren': ['user-circle', gold],
  'addressbook/department': ['tree-structure', gold],
  'addressbook/departmentProject': ['tree-structure', indigo],
  'first/xcx': ['qr-code', '#26231f', 'regular'],
}

const glass = '#FFFFFF2E'

/** Round buttons on the dark ground of a call. What is switched off stands out in white. */
export const discs: Record<string, [icon: string, ink: string, ground: string]> = under('image/av', {
  av_hang_up: ['phone-disconnect', white, '#E5484D'],
  av_video_answer: ['phone', white, '#2F9E68'],
  av_float_audio: ['phone-transfer', white, glass],
  av_camera: ['camera-rotate', white, glass],
  av_mute: ['microphone', white, glass],
  av_mute_hover: ['microphone-slash', '#26231F', white],
  nojingyin: ['microphone', white, glass],
  jingying: ['microphone-slash', '#26231F', white],
  av_conference_video: ['video-camera', white, glass],
  av_conference_video_mute: ['video-camera-slash', '#26231F', white],
  waifang: ['speaker-high', '#26231F', white],
  nowaifang: ['speaker-slash', white, glass],
  add: ['user-plus', white, glass],
})

/** What stands in place of a list or a task when there is none: a thing, and a small one beside it. */
export const scenes: Record<string, [thing: string, beside: string]> = {
  'empty/messages': ['chats-circle', 'moon-stars'],
  'empty/search': ['binoculars', 'question'],
  'empty/offline': ['wifi-slash', 'plugs'],
  'empty/nothing': ['coffee', 'leaf'],
  'clockState/rule': ['compass', 'question'],
  'clockState/nodaka': ['couch', 'sun-horizon'],
  'other/shift': ['calendar-blank', 'clock'],
  'other/nodata': ['chart-bar', 'lock-key'],
  'other/nosearch': ['binoculars', 'question'],
  'report/zanwusousuo': ['binoculars', 'question'],
  'report/缺省页_暂无搜索': ['binoculars', 'question'],
  'report/zanwushenpi': ['stamp', 'check'],
  'report/zanwuduanxing': ['notebook', 'pencil-simple'],
  'report/zanwuhuyi': ['projector-screen', 'calendar-blank'],
  'report/zanwujiaofei': ['receipt', 'coins'],
  'image/partyBuilding/nolist': ['folder-open', 'leaf'],
}

/** Stickers by their names, below `expression/`. */
export const stickers: Record<string, string> = {
  ...under('expression/face', {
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
  }),
  ...under('expression/gesture', {
    OK: 'ok-hand', 勾引: 'backhand-index-pointing-up', 合十: 'folded-hands', 弱: 'thumbs-down', 抱拳: 'left-facing-fist', 拥抱: 'hugging-face', 握手: 'handshake', 胜利: 'victory-hand',
  }),
  ...under('expression/other', {
    便便: 'pile-of-poo', 凋谢: 'wilted-flower', 咖啡: 'hot-beverage', 啤酒: 'clinking-beer-mugs', 嘴唇: 'kiss-mark', 太阳: 'sun-with-face',
    心碎: 'broken-heart', 月亮: 'crescent-moon', 炸弹: 'bomb', 爱心: 'red-heart', 玫瑰: 'rose', 菜刀: 'kitchen-knife', 蛋糕: 'birthday-cake',
  }),
  ...under('expression/animal', { 发抖: 'cold-face', 猪头: 'pig-face', 跳跳: 'frog' }),
  ...under('expression/blessing', { 庆祝: 'party-popper', 烟花: 'fireworks', 爆竹: 'firecracker', 礼物: 'wrapped-gift', 福: 'red-paper-lantern', 红包: 'red-envelope' }),
}

/** Stickers that say what their name says, and the face that says it. */
export const captions: Record<string, string> = under('sticker/b', {
  'B数，没有，我很膨胀': 'smiling-face-with-sunglasses',
  '有没有B数，你心里没有点B数吗': 'face-with-raised-eyebrow',
  心里没有一点B数吗: 'thinking-face',
  委屈地哭了起来: 'loudly-crying-face',
  心里难道没有一点B数吗: 'face-with-monocle',
  自己心里没有一点B数吗: 'unamused-face',
  你以前不是这样子的: 'face-holding-back-tears',
  '宝宝委屈，但宝宝不说': 'pleading-face',
  '宝宝心里苦，但宝宝说了': 'crying-face',
})
