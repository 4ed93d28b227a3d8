import type { FeedEvents, FeedSubscriptionList } from '../../../shared/calendar/calendar-feeds.ts'
import { isBoolean } from '../../../shared/lib/record.ts'
import { body, csrf, originCheck, vault } from '../../http/guards.ts'
import { type Route, read, type SignedInExchange, write } from '../../http/route.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import type { OpenStreams } from '../notices/open-streams.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import type { FeedService } from './feed-service.ts'

const LIMIT = 32_768
const reading = [
  vault('FEEDS_UNAVAILABLE', 'Calendar subscriptions require persistent storage on this Tavro installation.'),
]
const writing = [...reading, originCheck, csrf('Reconnect before changing or refreshing subscriptions.'), body(LIMIT)]

/** Without a service every request is refused by its guards. */
export function feedRoutes(feeds: FeedService | undefined, streams: OpenStreams): Route[] {
  const list = async (exchange: SignedInExchange): Promise<FeedSubscriptionList> =>
    feeds!.store.list(await scopeOf(exchange))

  const events = async (exchange: SignedInExchange): Promise<FeedEvents> => {
    const scope = await scopeOf(exchange)
    const { id, revision, range, force, kept } = exchange.body
    if (!isBoolean(force)) throw new Failure(400, 'INVALID_FEED', 'Choose a saved subscription and calendar range.')
    const shown = await streams.run(exchange.session, (stop) => {
      exchange.response.once('close', () => stop.abort())
      // The page may have gone while the mail server was asked.
      if (exchange.response.destroyed) stop.abort()
      return feeds!.events(scope, { id, revision, range, force, kept: kept === true, signal: stop.signal })
    })
    checkSignedIn(exchange)
    return shown
  }

  return [
    read('api/calendar-feeds', reading, list),
    write('api/calendar-feeds', writing, async (exchange) =>
      feeds!.store.act(await scopeOf(exchange), exchange.body.action),
    ),
    read('api/calendar-feed-events', reading, events),
    write('api/calendar-feed-events', writing, events),
  ]
}

/**
 * Whose subscriptions a request is about. What is stored here is shown only after the mail server has let the user in
 * once more: a remembered sign-in may have lost its rights meanwhile.
 */
async function scopeOf(exchange: SignedInExchange): Promise<Scope> {
  const { mailServer, body, query } = exchange
  const calendars = new CalendarsJmap(mailServer, body.accountId ?? query.get('accountId'))
  await calendars.call('Calendar/get', { ids: [], properties: ['id'] })
  checkSignedIn(exchange)
  return [mailServer.server.sessionUrl, mailServer.session.username, calendars.accountId]
}

function checkSignedIn({ app, connection }: SignedInExchange): void {
  if (app.sessions.get(connection.id) !== connection.session)
    throw new Failure(401, 'SESSION_EXPIRED', 'Sign in again to view this calendar.')
}
