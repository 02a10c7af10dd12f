/** The program of the reading thread: the features with their large reads, and no office. */
import './features'
import { workApart } from './core/apart'

workApart()
