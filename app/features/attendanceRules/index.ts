export { default as Management } from './Management.vue'
