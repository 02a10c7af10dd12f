import { alone, tellYears } from './tellYears'

tellYears(alone)
