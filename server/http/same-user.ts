import type { SignInSession } from '../session-types.ts'

/** What tells whose a sign-in is. */
export interface OfUser {
  server: Pick<SignInSession['server'], 'id' | 'custom'>
  jmap: Pick<SignInSession['jmap'], 'username'>
}

/** The same text for all sign-ins of a person. */
export function userKey({ server, jmap }: OfUser): string {
  return `${server.id}\n${jmap.username.toLowerCase()}`
}

/** Whether two sign-ins belong to one person, who may have many, and write the own name in many ways. */
export function isSameUser(one: OfUser, other: OfUser): boolean {
  return one.server.id === other.server.id && one.jmap.username.toLowerCase() === other.jmap.username.toLowerCase()
}
