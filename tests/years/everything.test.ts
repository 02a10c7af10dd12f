import { everything, tellYears } from './tellYears'

// The longest of all, beside the others.
tellYears(everything, 0.5)
