export { default as AttendanceGrid } from './apply/AttendanceGrid.vue'
