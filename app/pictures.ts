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

type Drawing = [icon: string, tint: string, style?: string]

const under = <T>(folder: string, entries: Record<string, T>) =>
  Object.fromEntries(Object.entries(entries).map(([name, entry]) => [`${folder}/${name}`, entry]))

export const tiles: Record<string, [icon: string, tint: string]> = {
  ...under<[string, string]>('entranceIcon', {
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
  ...under<[string, string]>('other', {
    xunjian: ['path', green],
    guzhangbaoxiu: ['wrench', red],
    hexiao: ['qr-code', teal],
    xjguanli: ['clipboard-text', violet],
    cangku: ['warehouse', gold],
    deepseek: ['sparkle', blue],
  }),
  ...under<[string, string]>('image/partyBuilding', {
    partyCommittee: ['flag-banner', red],
    disciplineInspection: ['scales', gold],
    laborUnion: ['handshake', red],
  }),
  ...under<[string, string]>('image/equipmenticon', {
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
}

export const glyphs: Record<string, Drawing> = {
  ...under<Drawing>('tabber', {
    xiaoxi: ['chat-circle-dots', grey, 'regular'],
    checkedXiaoxi: ['chat-circle-dots', brown, 'fill'],
    work: ['squares-four', grey, 'regular'],
    checkedWork: ['squares-four', brown, 'fill'],
    address: ['address-book', grey, 'regular'],
    checkedAddress: ['address-book', brown, 'fill'],
    my: ['user', grey, 'regular'],
    checkedMy: ['user', brown, 'fill'],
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
    chehui: ['arrow-u-up-left', '#ffffff', 'regular'],
    yinyong: ['quotes', '#ffffff', 'regular'],
    copy: ['copy', '#ffffff', 'regular'],
    zhuanzhen: ['share-fat', '#ffffff', 'regular'],
    del: ['trash', '#ffffff', 'regular'],
    zzjg: ['tree-structure', gold],
    nosearch: ['magnifying-glass', gold],
    nodata: ['folder-open', gold],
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
  'oaicon/moren': ['user-circle', gold],
  'addressbook/department': ['tree-structure', gold],
  'addressbook/departmentProject': ['tree-structure', indigo],
  'empty/messages': ['chats-circle', gold],
  'empty/search': ['binoculars', gold],
  'empty/offline': ['wifi-slash', gold],
  'empty/nothing': ['coffee', gold],
  'first/xcx': ['qr-code', '#26231f', 'regular'],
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

export const captions: Record<string, [text: string, face: string]> = under('sticker/b', {
  'B数，没有，我很膨胀': ['B数，没有，我很膨胀', 'smiling-face-with-sunglasses'],
  '有没有B数，你心里没有点B数吗': ['有没有B数，你心里没有点B数吗', 'face-with-raised-eyebrow'],
  心里没有一点B数吗: ['心里没有一点B数吗', 'thinking-face'],
  委屈地哭了起来: ['委屈地哭了起来', 'loudly-crying-face'],
  心里难道没有一点B数吗: ['心里难道没有一点B数吗', 'face-with-monocle'],
  自己心里没有一点B数吗: ['自己心里没有一点B数吗', 'unamused-face'],
  你以前不是这样子的: ['你以前不是这样子的', 'face-holding-back-tears'],
  '宝宝委屈，但宝宝不说': ['宝宝委屈，但宝宝不说', 'pleading-face'],
  '宝宝心里苦，但宝宝说了': ['宝宝心里苦，但宝宝说了', 'crying-face'],
})
