/*
 * Compares, formats and parses the addresses that mail is written with.
 */
import type { MailAddress, SenderIdentity } from '../../shared/mail/mail.ts'
import { identityAllows, isEmailAddress, typedAddresses } from '../../shared/mail/mail-address.ts'

const MAX_ADDRESSES = 100

/** Whether the sender may use this address. Upper and lower case don't matter. */
export function matchesIdentityAddress(identity: { email: string } | undefined, address: string | undefined): boolean {
  return !!identity && !!address && identityAllows({ email: identity.email.toLowerCase() }, address.toLowerCase())
}

export function senderName({ name, email }: Pick<SenderIdentity, 'name' | 'email'>): string {
  return name ? `${name} <${email}>` : email
}

export function parseAddressList(text: string): MailAddress[] {
  const addresses = typedAddresses(text)
  // One bad entry rejects the whole text, and so do more than 100 entries, counted before repeats
  // are dropped.
  if (addresses.length > MAX_ADDRESSES || !addresses.every(isEmailAddress))
    throw new Error('Enter valid email addresses separated by commas.')
  // A set keeps insertion order, so repeats of the same string collapse into the first one.
  return Array.from(new Set(addresses), (email) => ({ email }))
}
