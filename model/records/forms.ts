/** A form that somebody designed, as lists have it. */
export interface FormTemplate {
  id: number
  name: string
  /** JSON text of `FormQuestion[]` */
  content: string
  creatorName: string
  createTime: string
  /** Of forms to fill in. 0: not yet. */
  isSubmit?: number
  /** Of one's own. 0: nobody has been asked yet. */
  isSetMember?: number
  /** Everybody who has submitted, and who hasn't of today's fillers. */
  submitPeopleQuantity?: number
  noSubmitPeopleQuantity?: number
  /** All records: one person may have sent several. */
  submitRecordQuantity?: number
}

export interface FormMember {
  userId: number
  creatorName: string
  creatorAvatar: string
  departmentName?: string
  hasLeft?: boolean
}
export interface FormStatistics extends Pick<
  FormTemplate,
  'submitPeopleQuantity' | 'noSubmitPeopleQuantity' | 'submitRecordQuantity'
> {
  submitMembers: FormMember[]
  noSubmitMembers: FormMember[]
}

/** A filled form: the questions that were asked, with their answers. */
export interface FormRecord {
  id: number
  name: string
  content: string
  isSubmit: number
  creatorName: string
  /** For who reads those of several people. */
  departmentName?: string
  createTime: string
}
