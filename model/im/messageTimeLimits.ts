/** How long people may recall what they sent, and change it, in ms by the office's clock. */
export const recallableFor = 60_000
export const editableFor = 60_000
