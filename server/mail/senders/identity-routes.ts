/*
 * Defines the HTTP routes for reading writing options and for adding and saving senders. Reading
 * replaces shortened signatures with the full ones, and this is what a later save has to send back
 * as the expected value. Both writing routes list the origin and CSRF guards before the one that
 * takes the body, and hand the unchecked action to IdentityActions, which validates it.
 */
import type { SenderIdentity } from '../../../shared/mail/mail.ts'
import { body, csrf, largeBody, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { groupAddresses } from './group-addresses.ts'
import { IdentityActions } from './identity-actions.ts'
import type { LongSignatures } from './long-signatures.ts'

const csrfGuard = csrf('Reconnect before organizing mail.')
/** Enough for a formatted signature with images, together with the previous one. */
const MAX_SIGNATURE_BYTES = 2_097_152

export function identityRoutes(longSignatures: LongSignatures | undefined): Route[] {
  return [
    get('api/writing-options', [], async ({ connection, query }) => {
      const mail = new ReadOnlyJmap(connection, query.get('accountId'))
      const [options, groups] = await Promise.all([mail.writingOptions(), groupAddresses(mail)])
      const identities = options.identities.map((identity): SenderIdentity => {
        // Undefined for a normal signature, without a store or if it can't be read. The identity
        // then keeps the signature from the server.
        const fullSignature = longSignatures?.findFullSignature(mail, identity.htmlSignature)
        return {
          ...identity,
          ...(groups.has(identity.email.toLowerCase()) && { isGroup: true }),
          ...(fullSignature !== undefined && { htmlSignature: fullSignature, signatureKeptHere: true }),
        }
      })
      return { ...options, identities }
    }),
    post('api/identity-create', [originCheck, csrfGuard, body()], ({ connection, body }) =>
      new IdentityActions(connection, body.accountId).create(body.action),
    ),
    post('api/identity-save', [originCheck, csrfGuard, ...largeBody(MAX_SIGNATURE_BYTES)], ({ connection, body }) =>
      new IdentityActions(connection, body.accountId, longSignatures).save(body.action),
    ),
  ]
}
