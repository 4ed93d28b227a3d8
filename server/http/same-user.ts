import type { SignInSession } from '../session-types.ts'

/** The parts of a sign-in that identify its user. */
export interface SignInOwner {
  server: Pick<SignInSession['server'], 'id' | 'custom' | 'kind'>
  jmap: Pick<SignInSession['jmap'], 'username' | 'primaryAccountId'>
}

/** Returns the same text for all sign-ins of a user, whatever the case of the user name. */
export function userKey({ server, jmap }: SignInOwner): string {
  // JMAP servers may distinguish "Ann" from "ann", or return an empty name, so the account counts as well. For IMAP
  // providers its id is derived from the name as it was typed.
  const account = server.kind === 'imap' ? '' : jmap.primaryAccountId
  return [server.id, account, jmap.username.toLowerCase()].join('\n')
}

/** Whether two sign-ins belong to the same user. */
export function isSameUser(one: SignInOwner, other: SignInOwner): boolean {
  return userKey(one) === userKey(other)
}
