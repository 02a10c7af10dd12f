export { callPurposes, startCall } from './startCall'
export { default as PushToTalk } from './PushToTalk.vue'
