import type { ObjectDirective } from 'vue'

const parts: [selector: string, name: (label: string) => string][] = [
  ['[role=spinbutton], [role=slider]', label => label],
  ['.van-stepper__minus', label => `减少${label}`],
  ['.van-stepper__plus', label => `增加${label}`],
]
/** The library's steppers and sliders don't say what they set to whoever hears the page. */
export const vNamed: ObjectDirective<HTMLElement, string> = {
  mounted(control, { value }) {
    for (const [selector, name] of parts) control.querySelector(selector)?.setAttribute('aria-label', name(value))
  },
}
