import { identityAllows, wildcardIdentity } from '../../../shared/mail/mail-address.ts'
import { Failure } from '../../lib/failure.ts'

/** The address that mail of a sender comes from; one that stands for a whole domain has to be told which. */
export function senderAddress(identity: { email: string }, requested?: unknown): string {
  const address = requested ?? (wildcardIdentity(identity) ? undefined : identity.email)
  if (!identityAllows(identity, address))
    throw new Failure(400, 'INVALID_SENDER', 'Choose a complete sending address authorized by the selected identity.')
  return address
}
