import { body, csrf, largeBody, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { IdentityActions } from './identities.ts'
import type { LongSignatures } from './long-signatures.ts'

const connected = csrf('Reconnect before organizing mail.')
/** A formatted signature carries its images, and travels together with the one before. */
const SIGNATURE_LIMIT = 2_097_152

export function identityRoutes(long: LongSignatures | undefined): Route[] {
  return [
    get('api/writing-options', [], async ({ mailServer, query }) => {
      const mail = new ReadOnlyJmap(mailServer, query.get('accountId'))
      const options = await mail.writingOptions()
      const identities = options.identities.map((identity) => {
        const whole = long?.wholeOf(mail, identity.htmlSignature)
        return whole === undefined ? identity : { ...identity, htmlSignature: whole, signatureKeptHere: true as const }
      })
      return { ...options, identities }
    }),
    post('api/identity-create', [originCheck, connected, body()], ({ mailServer, body }) =>
      new IdentityActions(mailServer, body.accountId).create(body.action),
    ),
    post('api/identity-save', [originCheck, connected, ...largeBody(SIGNATURE_LIMIT)], ({ mailServer, body }) =>
      new IdentityActions(mailServer, body.accountId, long).save(body.action),
    ),
  ]
}
