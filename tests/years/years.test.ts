import { alone, tellYears } from './tellYears'

// Until after the spring festival: `npm run years` lives through the rest.
tellYears(alone, 0.75)
