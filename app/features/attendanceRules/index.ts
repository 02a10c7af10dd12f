export { default as ManagementTab } from './ManagementTab.vue'
