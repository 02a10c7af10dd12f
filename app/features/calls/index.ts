export { startCall } from './start'
export { default as TalkView } from './TalkView.vue'
