/**
 * What can go wrong at a provider:
 * - auth: it has refused the sign-in
 * - unavailable: it can't be reached, or hasn't responded in time
 * - busy: it is overloaded, or too many tasks are waiting for it
 * - rejected: it has refused the command
 * - missing, exists: the folder doesn't exist, or exists already
 * - limit: the mailbox is full, or something is too large
 * - unknown: a message may or may not have been sent
 */
export type FailureKind = 'auth' | 'unavailable' | 'busy' | 'rejected' | 'missing' | 'exists' | 'limit' | 'unknown'

/** A failure at the provider. Its message never contains the provider's text, which may be anything. */
export class BridgeError extends Error {
  readonly kind: FailureKind

  constructor(kind: FailureKind) {
    super('The mail provider could not complete the request.')
    this.kind = kind
  }
}
