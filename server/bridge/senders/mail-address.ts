import type { ServerEntry } from '../../config-types.ts'
import { providerGuide } from '../providers/presets.ts'

const PART = '[^\\s@"\\\\<>(),;:]+'
const ADDRESS = new RegExp(`^${PART}@${PART}$`)
const LOCAL_PART = new RegExp(`^${PART}$`)
const LONGEST_ADDRESS = 320

/** Whether a value is an address that can stand in a letter as it is: nothing else may get into a header or an envelope. */
export function isMailAddress(value: unknown): value is string {
  return typeof value === 'string' && value.length <= LONGEST_ADDRESS && ADDRESS.test(value)
}

/** What a mailbox sends from: the name it is signed in with, completed where the provider's names are no addresses. */
export function senderAddress(username: string, emailDomain: string | undefined): string | undefined {
  if (isMailAddress(username) && /@.+\../.test(username)) return username
  return emailDomain && LOCAL_PART.test(username) ? `${username}@${emailDomain}` : undefined
}

/**
 * Whether a name lacks what follows its "@". Many public providers open the mailbox all the same, and somebody could read
 * there and never write; each of them takes the whole address.
 */
export function isHalfAddress(username: string, server: ServerEntry): boolean {
  const isPublic = server.kind === 'imap' && providerGuide(server) !== 'other'
  return isPublic && senderAddress(username, server.emailDomain) === undefined
}
