/** So begins the name of a form's press: the office keeps its answer for weeks. Drafts on phones hold such names. */
export const formPress = 'form-'
