import { loadSheet } from '~/app/frame/openSheet'

export interface FacePicture {
  /** As a data URL. */
  picture: string
  measure: number[]
}

/** A picture of the face before the phone; undefined when the user gives it up. */
export const takeFace = () => loadSheet<FacePicture>(() => import('./FaceCamera.vue'), {}, { isFleeting: true })
/** As it travels. */
export const base64Of = ({ picture }: FacePicture) => picture.slice(picture.indexOf(',') + 1)
