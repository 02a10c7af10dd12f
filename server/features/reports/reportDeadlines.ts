import { ruleValue } from '~/model/rules/reportRules'
import { refuse } from '../../core/refusal'
import type { openTemplates, Template } from './reportTemplates'

/** For which period somebody writes, and until when. */
export const openDeadlines = (templates: ReturnType<typeof openTemplates>) => {
  const isOn = (template: Template, code: string) => Number(ruleValue(templates.rules(template), code, '1')) === 1
  return {
    isOn,
    periodFor(template: Template, moment = Date.now(), { isCorrection = false } = {}) {
      const dayOff = templates.dayOffAt(template, moment)
      // Who names no other time than now is late with the last working day.
      const period = dayOff?.from === moment ? dayOff : templates.periodAt(template, Math.min(moment, Date.now()))
      if (Date.now() > period.deadline && !isCorrection && !isOn(template, 'allowRepairResult'))
        refuse('已超过汇报截止时间')
      return period
    },
  }
}
