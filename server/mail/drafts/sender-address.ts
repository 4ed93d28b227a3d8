import { identityAllows, wildcardIdentity } from '../../../shared/mail/mail-address.ts'
import { Failure } from '../../lib/failure.ts'

/** The From address for an identity. If the identity covers a whole domain, `requested` has to specify it. */
export function senderAddress(identity: { email: string }, requested?: unknown): string {
  const address = requested ?? (wildcardIdentity(identity) ? undefined : identity.email)
  if (!identityAllows(identity, address))
    throw new Failure(400, 'INVALID_SENDER', 'Choose a complete sending address authorized by the selected identity.')
  return address
}
