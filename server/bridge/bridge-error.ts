/**
 * What can go wrong with a provider:
 * - auth: it refused the sign-in
 * - unavailable: it was not reached, or did not finish in time
 * - busy: it says so itself, or too much waits for it already
 * - rejected: it refused the command
 * - missing, exists: the folder
 * - limit: no space left, or too big
 * - unknown: a message may have been sent, or not
 */
export type FailureKind = 'auth' | 'unavailable' | 'busy' | 'rejected' | 'missing' | 'exists' | 'limit' | 'unknown'

/** A failure at the provider. It carries none of the provider's own text, which nobody has checked. */
export class BridgeError extends Error {
  readonly kind: FailureKind

  constructor(kind: FailureKind) {
    super('The mail provider could not complete the request.')
    this.kind = kind
  }
}
