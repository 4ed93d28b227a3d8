import type { ServerEntry } from '../../config-types.ts'
import { logOncePerMinute } from '../../lib/log.ts'
import { isPublicProvider } from '../providers/presets.ts'

const TOKEN = '[^\\s@"\\\\<>(),;:]+'
const ADDRESS = new RegExp(`^${TOKEN}@${TOKEN}$`)
const LOCAL_PART = new RegExp(`^${TOKEN}$`)
const MAX_ADDRESS_LENGTH = 320

/** Whether a value is an address that can be used in a header or an SMTP envelope as it is. */
export function isMailAddress(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_ADDRESS_LENGTH && ADDRESS.test(value)
}

/**
 * Returns the sender address of a mailbox: the user name, completed with the domain if the provider's user names are
 * not addresses.
 */
export function senderAddress(username: string, emailDomain: string | undefined): string | undefined {
  if (isMailAddress(username) && /@.+\../.test(username)) return username
  return emailDomain && LOCAL_PART.test(username) ? `${username}@${emailDomain}` : undefined
}

/**
 * Whether the user name should be an address but has no domain. Many public providers accept it all the same, and the
 * user could read mail but not send any.
 */
export function isHalfAddress(username: string, server: ServerEntry): boolean {
  return isPublicProvider(server) && senderAddress(username, server.emailDomain) === undefined
}

/** Users only see that they can't send messages. The operator can solve that with a setting. */
export function logMissingDomain({ id }: ServerEntry): void {
  logOncePerMinute(
    `domain of ${id}`,
    `Users who sign in to server "${id}" without a domain cannot send messages. To fix this, set its emailDomain.`,
  )
}
