import { identityAllows } from '../../shared/mail-address.ts'

/** Whether mail from this address may use the sender, whatever the case of the letters. */
export function matchesIdentityAddress(identity: { email: string } | undefined, address: string | undefined): boolean {
  return !!identity && !!address && identityAllows({ email: identity.email.toLowerCase() }, address.toLowerCase())
}
