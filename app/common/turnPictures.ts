import left from '@phosphor-icons/core/regular/caret-left.svg?raw'
import right from '@phosphor-icons/core/regular/caret-right.svg?raw'
import { takeKeyboard } from '~/app/frame/keyboardFocus'
import './turnPictures.css'

const ways = [
  { key: 'ArrowLeft', by: -1, ariaLabel: '上一张', innerHTML: left },
  { key: 'ArrowRight', by: 1, ariaLabel: '下一张', innerHTML: right },
]

/**
 * A mouse can't draw the next picture into view: arrow keys and a button at each side `turn` to it.
 * What comes back ends it.
 */
export const turnPictures = (isAlone: boolean, turn: (by: number) => void) => {
  const layer = Object.assign(document.createElement('div'), { className: 'picture-turns' })
  for (const { key, by, ...looks } of isAlone ? [] : ways) {
    layer.append(Object.assign(document.createElement('button'), looks, { onclick: () => turn(by) }))
    layer.addEventListener('keydown', event => event.key === key && turn(by))
  }
  document.getElementById('app')!.append(layer)
  const giveBack = takeKeyboard(layer)
  return () => {
    giveBack()
    layer.remove()
  }
}
