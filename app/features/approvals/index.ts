export { default as AttendanceTypesGrid } from './apply/AttendanceTypesGrid.vue'
