/** `clockType` of rules and punches; `ruleTypes` describes those that a company can choose. */

export const fixedHours = 1
export const outOfOffice = 2
export const byShifts = 3
export const freeHours = 4
