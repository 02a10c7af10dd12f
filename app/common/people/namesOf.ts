/** One name, or the first one and how many they are together. */
export const namesOf = (people: readonly { name?: string }[] = []) => {
  const [{ name = '' } = {}] = people
  return people.length > 1 ? `${name}等${people.length}人` : name
}
