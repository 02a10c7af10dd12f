/** `type` of what the address book lists, and `objectType` of whom rules name; organizations count as departments. */
export const nodeTypes = { department: 3, person: 4 } as const
