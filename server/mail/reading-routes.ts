/*
 * Answers read requests under `api/` by asking the mail services about one account. Each handler
 * builds a new service object from the exchange's `service` arguments, takes the account and its
 * options from the query, and passes them on. Most handlers return what the service finds, while
 * the two transfer routes wait for a file and hand it to `sendFile` with the response. Those two
 * also share a gate and use a fetcher that stops when the client disconnects.
 */
import { downloadGate, noIdleLimit } from '../http/guards.ts'
import { disconnectSignal, sendFile } from '../http/reply.ts'
import { type Route, read, type SignedInExchange } from '../http/route.ts'
import type { ServiceArguments } from '../jmap/connection.ts'
import { MailNotifications } from './mail-notifications.ts'
import { messageRecord } from './message-record.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'

/**
 * Created once and used by both transfer routes, so that attachments and original messages share
 * one limit.
 */
export const attachmentGate = downloadGate('DOWNLOAD_BUSY', 'Another attachment is transferring. Try again shortly.')

export const readingRoutes: Route[] = [
  read('api/mailboxes', [], (exchange) => mail(exchange).mailboxes(account(exchange))),
  read('api/quota', [], (exchange) => mail(exchange).quota(account(exchange))),
  read('api/writing-options', [], (exchange) => mail(exchange).writingOptions(account(exchange))),
  read('api/messages', [], (exchange) => {
    const { query } = exchange
    // A missing `mailboxId`, `search` or `queryState` stays null, while an empty
    // `excludeMailboxId` becomes undefined. `reverse` and `collapse` need the exact text `true`,
    // so `reverse=1` counts as false.
    return mail(exchange).messages(account(exchange), {
      mailboxId: query.get('mailboxId'),
      query: query.get('query') ?? '',
      search: query.get('search'),
      filter: query.get('filter') ?? 'all',
      position: position(query),
      reverse: query.get('reverse') === 'true',
      queryState: query.get('queryState'),
      excludeMailboxId: query.get('excludeMailboxId') || undefined,
      collapse: query.get('collapse') === 'true',
    })
  }),
  read('api/conversation', [], (exchange) => {
    const { query } = exchange
    return mail(exchange).conversation(account(exchange), given(query, 'id'), position(query), query.get('state'))
  }),
  read('api/message', [], async (exchange) => {
    const { query } = exchange
    const preview = query.get('preview') ?? 'standard'
    return messageRecord(await mail(exchange).message(account(exchange), given(query, 'id'), preview))
  }),
  read('api/inline-image', [], (exchange) => {
    const { query } = exchange
    return mail(exchange).inlineImage(account(exchange), given(query, 'id'), given(query, 'partId'))
  }),
  read('api/attachment', [attachmentGate, noIdleLimit], async (exchange) => {
    const { query, response } = exchange
    // Hides the `mail` helper on purpose of the transfer: this service gets the arguments from
    // `whileConnected`.
    const mail = new ReadOnlyJmap(...whileConnected(exchange))
    const file = await mail.attachment(account(exchange), given(query, 'id'), given(query, 'partId'))
    await sendFile(response, 'Attachment', file)
  }),
  read('api/message-original', [attachmentGate, noIdleLimit], async (exchange) => {
    const mail = new ReadOnlyJmap(...whileConnected(exchange))
    const file = await mail.originalMessage(account(exchange), given(exchange.query, 'id'))
    await sendFile(exchange.response, 'Attachment', file)
  }),
  read('api/mail-state', [], async (exchange) => {
    // Passes no earlier state, unlike the next route, and returns nothing but the current one.
    const { state } = await notifications(exchange).updates(account(exchange))
    return { state }
  }),
  read('api/mail-notifications', [], (exchange) =>
    notifications(exchange).updates(account(exchange), exchange.query.get('state')),
  ),
]

/** For transfers: one that nobody waits for any more ends, so that the next can begin. */
export function whileConnected({ service, response }: SignedInExchange): ServiceArguments {
  const [server, session, authorization, fetcher] = service
  // One signal serves every request made through the returned arguments.
  const gone = disconnectSignal(response)
  const fetchUntilGone: typeof fetcher = (url, init) => {
    // `signal` must follow the spread, or the one in `init` would replace it. If the caller has a
    // signal, whichever fires first cancels the request.
    return fetcher(url, { ...init, signal: init?.signal ? AbortSignal.any([gone, init.signal]) : gone })
  }
  return [server, session, authorization, fetchUntilGone]
}

function mail({ service }: SignedInExchange): ReadOnlyJmap {
  return new ReadOnlyJmap(...service)
}

function notifications({ service }: SignedInExchange): MailNotifications {
  return new MailNotifications(...service)
}

function account({ query }: SignedInExchange): string {
  return given(query, 'accountId')
}

/** The services refuse what is empty. */
function given(query: URLSearchParams, name: string): string {
  return query.get(name) ?? ''
}

function position(query: URLSearchParams): number {
  // A missing or empty position means 0, and `position=20` gives 20.
  return Number(query.get('position') || 0)
}
