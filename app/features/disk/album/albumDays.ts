import type { CloudDiskFile } from '~/model/records/disk'

/** What one person brought on one day. */
export interface Brought extends Pick<CloudDiskFile, 'creatorId' | 'creatorName' | 'creatorAvatar'> {
  files: CloudDiskFile[]
}
export interface AlbumDay {
  date: string
  people: Brought[]
}

/** Days, and the people of each, in the order of their first pictures. Namesakes are told apart. */
export const groupsOf = (files: CloudDiskFile[]): AlbumDay[] => {
  const days = new Map<string, Map<number, Brought>>()
  for (const file of files) {
    const date = file.createTime.slice(0, 10).replaceAll('-', '/')
    const people = days.get(date) ?? new Map<number, Brought>()
    days.set(date, people)
    const { creatorId, creatorName, creatorAvatar } = file
    const brought = people.get(creatorId) ?? { creatorId, creatorName, creatorAvatar, files: [] }
    people.set(creatorId, brought)
    brought.files.push(file)
  }
  return [...days].map(([date, people]) => ({ date, people: [...people.values()] }))
}
