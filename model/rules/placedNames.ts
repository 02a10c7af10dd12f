/** In few letters: of a way through departments the last one, or how somebody's phone number ends. */
export const shortPlace = (place: string | undefined) => place?.split(/\/| · /).at(-1)
/** One of several people of this name. */
export const placedName = (name: string, place: string | undefined) =>
  place ? `${name}（${shortPlace(place)}）` : name
