import type { Answer, AskName, Question } from '~/model/im/wire'
import type { Device } from './connectedPhones'

/** What devices ask besides their coming and going, and besides what shares its way to the disk. */
export type RequestHandlers = {
  [Name in Exclude<AskName, 'hello' | 'goodbye' | 'send' | 'read' | 'setting' | 'search'>]: (
    asked: Question<Name>,
    device: Device,
  ) => Answer<Name>
}
