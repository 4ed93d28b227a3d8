/*
 * Answers the HTTP requests for calendar subscriptions and their events. After the guards,
 * `scopeOf` confirms with the mail server that the sign-in can still reach the account, and the
 * resulting scope selects what the feed service reads or changes. Downloads are tied to the
 * session and to the connection of the browser, so they stop when either ends.
 */
import type { FeedEvents, FeedSubscriptionList } from '../../../shared/calendar/calendar-feeds.ts'
import { isBoolean } from '../../../shared/lib/record.ts'
import { body, csrf, originCheck, vault } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import type { OpenStreams } from '../notices/open-streams.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import type { FeedService } from './feed-service.ts'

const BODY_LIMIT = 32_768
const readGuards = [
  vault('FEEDS_UNAVAILABLE', 'Calendar subscriptions require persistent storage on this Tavro installation.'),
]
const writeGuards = [
  ...readGuards,
  originCheck,
  csrf('Reconnect before changing or refreshing subscriptions.'),
  body(BODY_LIMIT),
]

/** Without a service, the guards reject every request. */
export function feedRoutes(feeds: FeedService | undefined, streams: OpenStreams): Route[] {
  const list = async (exchange: SignedInExchange): Promise<FeedSubscriptionList> =>
    feeds!.store.list(await scopeOf(exchange))

  const events = async (exchange: SignedInExchange): Promise<FeedEvents> => {
    const scope = await scopeOf(exchange)
    const { id, revision, range, force, kept } = exchange.body
    // The other values are passed on unchecked, since the service validates the range, and the
    // store compares id and revision.
    if (!isBoolean(force)) throw new Failure(400, 'INVALID_FEED', 'Choose a saved subscription and calendar range.')
    const result = await streams.run(exchange.session, (stop) => {
      // This also fires after a complete response, when there is nothing left to stop.
      exchange.response.once('close', () => stop.abort())
      // The page may have been closed while the mail server was responding.
      if (exchange.response.destroyed) stop.abort()
      return feeds!.events(scope, { id, revision, range, force, cachedOnly: kept === true, signal: stop.signal })
    })
    // A download takes time, in which the user may have signed out.
    checkSignedIn(exchange)
    return result
  }

  return [
    get('api/calendar-feeds', readGuards, list),
    post('api/calendar-feeds', writeGuards, async (exchange) =>
      feeds!.store.act(await scopeOf(exchange), exchange.body.action),
    ),
    get('api/calendar-feed-events', readGuards, events),
    post('api/calendar-feed-events', writeGuards, events),
  ]
}

/**
 * The user and account whose subscriptions a request is about. Sends a request to the mail server first, because the
 * sign-in may have lost its rights, and subscriptions are stored by Tavro.
 */
async function scopeOf(exchange: SignedInExchange): Promise<Scope> {
  const { connection, body, query } = exchange
  const calendars = new CalendarsJmap(connection, body.accountId ?? query.get('accountId'))
  // An empty list of ids asks for no calendars, so the call only shows whether the account is
  // accessible.
  await calendars.call('Calendar/get', { ids: [], properties: ['id'] })
  checkSignedIn(exchange)
  // The order matters: `FeedService` takes the first two parts as the user when it counts
  // downloads.
  return [connection.server.sessionUrl, connection.session.username, calendars.accountId]
}

function checkSignedIn({ app, signIn }: SignedInExchange): void {
  // Compares the object, so a new session under the same id does not pass either.
  if (app.sessions.get(signIn.id) !== signIn.session)
    throw new Failure(401, 'SESSION_EXPIRED', 'Sign in again to view this calendar.')
}
