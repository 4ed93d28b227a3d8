import type { SignInSession } from '../session-types.ts'

/** What tells whose a sign-in is. */
export interface OfUser {
  server: Pick<SignInSession['server'], 'id' | 'custom' | 'kind'>
  jmap: Pick<SignInSession['jmap'], 'username' | 'primaryAccountId'>
}

/** The same text for all sign-ins of a person, who may write the own name in many ways. */
export function userKey({ server, jmap }: OfUser): string {
  // Some mail servers tell "Ann" from "ann", or name nobody. At IMAP providers the account is named after what was typed.
  const account = server.kind === 'imap' ? '' : jmap.primaryAccountId
  return [server.id, account, jmap.username.toLowerCase()].join('\n')
}

/** Whether two sign-ins belong to one person, who may have many. */
export function isSameUser(one: OfUser, other: OfUser): boolean {
  return userKey(one) === userKey(other)
}
