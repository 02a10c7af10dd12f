import { reactive, shallowReactive } from 'vue'
import { closeOnBackKey, pageOnScreen } from './backKey'

/** What lies above all pages. Toast and loading indicator are layers of their own: hiding one leaves the other. */
export const toastState = reactive({ text: '', turn: 0 })
export const loadingState = reactive({ holders: [] as { id: number; title: string }[] })

let toastEnds: ReturnType<typeof setTimeout> | undefined
let saidAt = 0

/** A later toast takes the place of an earlier one; an empty text shows nothing. */
export const toast = (text: string | undefined | null, duration = 2500) => {
  if (!text) return
  clearTimeout(toastEnds)
  // A request and the page that asked may both say why: it is one message.
  if (text !== toastState.text || Date.now() - saidAt > 500) {
    toastState.text = text
    toastState.turn++
    saidAt = Date.now()
  }
  toastEnds = setTimeout(() => (toastState.text = ''), duration)
}

let lastHolder = 0

/** Shows the indicator until the answer is called; it goes when its last holder is done. */
export const showLoading = (title = '加载中') => {
  const id = ++lastHolder
  loadingState.holders.push({ id, title })
  return () => {
    const at = loadingState.holders.findIndex(holder => holder.id === id)
    if (at >= 0) loadingState.holders.splice(at, 1)
  }
}

export interface Question {
  title?: string
  content?: string
  confirm?: string
  /** An empty text leaves the button out. */
  cancel?: string
}
interface Asked extends Question {
  id: number
  page: unknown
  answer(yes: boolean): void
}
export const questions = shallowReactive<Asked[]>([])

/** Asks with one or two buttons; true for the confirming one. What stands there already, as where a page asks each time it shows, isn't asked twice. */
export const ask = (question: Question) =>
  new Promise<boolean>(resolve => {
    const page = pageOnScreen()
    const isSame = (it: Asked) => it.page === page && it.title === question.title && it.content === question.content
    if (questions.some(isSame)) return resolve(false)
    const asked: Asked = {
      id: ++lastHolder,
      page,
      confirm: '确定',
      cancel: '取消',
      ...question,
      answer(yes) {
        // A second press, while it fades, must not answer the next one.
        if (!questions.includes(asked)) return
        closed()
        questions.splice(questions.indexOf(asked), 1)
        resolve(yes)
      },
    }
    const closed = closeOnBackKey(() => asked.answer(false))
    questions.push(asked)
  })

export const sheets = shallowReactive<
  {
    id: number
    page: unknown
    title?: string
    choices: string[]
    danger?: string
    cancel: string
    answer(at: number): void
  }[]
>([])

/** A sheet of choices from below; -1 when the user picks none. `danger` is the one that takes something away. */
export const choose = (choices: string[], title?: string, danger?: string, cancel = '取消') =>
  new Promise<number>(resolve => {
    const sheet = {
      id: ++lastHolder,
      page: pageOnScreen(),
      title,
      choices,
      danger,
      cancel,
      answer(at: number) {
        if (!sheets.includes(sheet)) return
        closed()
        sheets.splice(sheets.indexOf(sheet), 1)
        resolve(at)
      },
    }
    const closed = closeOnBackKey(() => sheet.answer(-1))
    sheets.push(sheet)
  })
