/*
 * Maps three HTTP routes to one-off ShareNotifications calls. The status and list reads take the
 * account id from the query string, the dismissal takes it from the parsed body, after its guards
 * have run.
 */
import { body, csrf, originCheck } from '../../http/guards.ts'
import { get, post, type Route } from '../../http/route.ts'
import { ShareNotifications } from './share-notifications.ts'

/** Enough for a group with the notices of thousands of files. */
const MAX_DISMISSAL_BYTES = 524_288

/**
 * A missing `position` becomes 0 and a missing `queryState` undefined, the pair that `list`
 * accepts as a first page.
 */
export const shareNotificationRoutes: Route[] = [
  get('api/share-notification-status', [], ({ connection, query }) =>
    new ShareNotifications(connection, query.get('accountId')).status(),
  ),
  get('api/share-notifications', [], ({ connection, query }) =>
    new ShareNotifications(connection, query.get('accountId')).list(
      Number(query.get('position') ?? 0),
      query.get('queryState') ?? undefined,
    ),
  ),
  post(
    'api/share-notification-dismiss',
    [originCheck, csrf('Reconnect before dismissing sharing updates.'), body(MAX_DISMISSAL_BYTES)],
    ({ connection, body }) => new ShareNotifications(connection, body.accountId).dismiss(body.action),
  ),
]
