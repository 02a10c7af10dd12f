type IdOf<Kind extends string> = number & { readonly of?: Kind }

/** A plain number fits each of these, but none of them fits another: two that are swapped don't compile. */
export type UserId = IdOf<'user'>
export type OrganizationId = IdOf<'organization'>
export type DepartmentId = IdOf<'department'>
/** Of anything else. */
export type RecordId = IdOf<'record'>
/** As requests name it. */
export type Given<Id> = Id | string | null | undefined
export type GivenId = Given<RecordId>
