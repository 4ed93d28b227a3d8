import { sessionRoutes } from './accounts/session-routes.ts'
import { signInRoutes } from './accounts/sign-in-routes.ts'
import { webOAuthRoutes } from './accounts/web-oauth.ts'
import type { PublicRoute, Route } from './http/route.ts'
import { draftRoutes } from './mail/drafts/draft-routes.ts'
import { organisingRoutes } from './mail/organising/organising-routes.ts'
import { downloadRoutes } from './mail/reading/download-routes.ts'
import { readingRoutes } from './mail/reading/reading-routes.ts'
import { identityRoutes } from './mail/senders/identity-routes.ts'

/** Open to anybody; they decide for themselves whom they serve. */
export const publicRoutes: PublicRoute[] = [...signInRoutes, ...webOAuthRoutes]

/** Each works on the signed-in connection that the request names. */
export const routes: Route[] = [
  ...sessionRoutes,
  ...readingRoutes,
  ...downloadRoutes,
  ...organisingRoutes,
  ...draftRoutes,
  ...identityRoutes,
]
