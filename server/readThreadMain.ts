/** The program of the reading thread: what has large reads, and no office. */
import './features'
import './im/messages/messageSearch'
import { runReadThread } from './core/jobs/readThread'

runReadThread()
