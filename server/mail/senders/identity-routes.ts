import { body, csrf, largeBody, originCheck } from '../../http/guards.ts'
import { type Route, write } from '../../http/route.ts'
import { IdentityActions } from './identities.ts'

const connected = csrf('Reconnect before organizing mail.')
/** A formatted signature carries its images, and travels together with the one before. */
const SIGNATURE_LIMIT = 2_097_152

export const identityRoutes: Route[] = [
  write('api/identity-create', [originCheck, connected, body()], ({ mailServer, body }) =>
    new IdentityActions(mailServer, body.accountId).create(body.action),
  ),
  write('api/identity-save', [originCheck, connected, ...largeBody(SIGNATURE_LIMIT)], ({ mailServer, body }) =>
    new IdentityActions(mailServer, body.accountId).save(body.action),
  ),
]
