export { startCall } from './start'
export { default as PushToTalk } from './PushToTalk.vue'
