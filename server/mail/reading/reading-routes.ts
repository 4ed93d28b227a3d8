/*
 * Maps the HTTP endpoints for reading mail to the services that answer them. Each handler builds
 * its service for one request, from the signed-in connection and an account id, so handlers share
 * no state with each other. GET routes take the account id from the query, while the two POST
 * routes take it from the body and list origin, CSRF and body guards. Parameters are mostly passed
 * on as received, since the services check them and throw a `Failure` with the status.
 */
import { body, csrf, originCheck } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { MailNotifications } from './mail-notifications.ts'
import { mailState } from './mail-state.ts'
import { messageRecord } from './message-record.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'
import { oneClickUnsubscribe, UNSUBSCRIBE_HEADERS } from './unsubscribe.ts'

export const readingRoutes: Route[] = [
  get('api/mailboxes', [], (exchange) => mail(exchange).folders()),
  get('api/quota', [], (exchange) => mail(exchange).quota()),
  get('api/messages', [], async (exchange) => {
    const { connection, query, app } = exchange
    // Read in the same request, but before the list, so that the list is never older than the state.
    const isFirst = positionParameter(query) === 0
    // Only the first page carries a state: `position=50` skips this read, and so does
    // `position=abc`, because NaN is not 0.
    const state = isFirst ? awaitLater(mailState(connection, query.get('accountId'), app.now())) : undefined
    // Missing and empty parameters can differ here: without `limit` the value is undefined, but an
    // empty one becomes 0. An empty `excludeMailboxId` counts as missing.
    const page = await mail(exchange).messages({
      mailboxId: query.get('mailboxId'),
      query: query.get('query') ?? '',
      search: query.get('search'),
      filter: query.get('filter') ?? 'all',
      position: positionParameter(query),
      limit: query.has('limit') ? Number(query.get('limit')) : undefined,
      reverse: query.get('reverse') === 'true',
      queryState: query.get('queryState'),
      excludeMailboxId: query.get('excludeMailboxId') || undefined,
      collapse: query.get('collapse') === 'true',
      rowsFirst: query.get('rowsFirst') === 'true',
    })
    // A failed state read must not cost the user the list, so the page is then returned with an
    // undefined state.
    return { ...page, state: (await state?.catch(() => undefined))?.state }
  }),
  post('api/conversations', [originCheck, csrf('Reconnect before reading mail.'), body()], ({ connection, body }) =>
    new ReadOnlyJmap(connection, body.accountId).conversations(body),
  ),
  get('api/conversation', [], (exchange) => {
    const { query } = exchange
    return mail(exchange).conversation(textParameter(query, 'id'), positionParameter(query), query.get('state'))
  }),
  get('api/message', [], async (exchange) => {
    const { query } = exchange
    // Only a missing parameter gets the default. An empty one is passed on and rejected with
    // INVALID_PREVIEW.
    const preview = query.get('preview') ?? 'standard'
    const message = await mail(exchange).message(textParameter(query, 'id'), preview)
    return messageRecord(message, exchange.session.server)
  }),
  get('api/inline-image', [], (exchange) => {
    const { query } = exchange
    return mail(exchange).inlineImage(textParameter(query, 'id'), textParameter(query, 'partId'))
  }),
  get('api/mail-state', [], ({ connection, query, app }) => mailState(connection, query.get('accountId'), app.now())),
  get('api/mail-notifications', [], (exchange) => notifications(exchange).updates(exchange.query.get('state'))),
  get('api/push/latest', [], (exchange) => notifications(exchange).latest(exchange.app.now())),
  post('api/unsubscribe', [originCheck, csrf('Reconnect before unsubscribing.'), body(8192)], async (exchange) => {
    const { accountId, id } = exchange.body
    // Checked here because `email`, unlike `message`, doesn't check the id itself.
    if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid message.')
    const properties = ['id', ...UNSUBSCRIBE_HEADERS]
    const message = await new ReadOnlyJmap(exchange.connection, accountId).email(id, { properties })
    if (!message) throw new Failure(404, 'MESSAGE_GONE', 'This message is no longer available.')
    return oneClickUnsubscribe(message, exchange.app.unsubscribeTransport)
  }),
]

/**
 * Throws a 400 failure if the query names no account of this session, before anything is requested
 * from the mail server.
 */
function mail({ connection, query }: SignedInExchange): ReadOnlyJmap {
  return new ReadOnlyJmap(connection, query.get('accountId'))
}

function notifications({ connection, query }: SignedInExchange): MailNotifications {
  return new MailNotifications(connection, query.get('accountId'))
}

/** The services reject empty values. */
function textParameter(query: URLSearchParams, name: string): string {
  return query.get(name) ?? ''
}

function positionParameter(query: URLSearchParams): number {
  return Number(query.get('position') || 0)
}
