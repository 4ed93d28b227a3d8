/*
 * Builds the HTTP routes through which a signed-in user reviews, carries out and inspects contact
 * merges. Each handler creates a new ContactMerges from the connection, the requested account and
 * the shared journal, so nothing is kept here between requests. A client passes the hash from the
 * review to the prepare route, then advances the merge by its id and revision. The POST routes
 * share the full guards, while the two GET routes check just for the journal.
 */
import { body, bufferedDownloadGate, csrf, longWork, noIdleLimit, originCheck, vault } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { ContactMerges } from './contact-merges.ts'
import type { MergeJournal } from './merge-journal.ts'

/**
 * 512 KiB (512 × 1024). Requests name contacts and choices, not whole cards.
 */
const MAX_REQUEST_BYTES = 524_288
const mergeGuards = [
  originCheck,
  csrf('Reconnect before reviewing contact merges.'),
  vault('MERGE_UNAVAILABLE', 'Merging requires persistent recovery storage on this Tavro installation.'),
  body(MAX_REQUEST_BYTES),
  // Merges read whole address books, including photos.
  bufferedDownloadGate('FILE_TRANSFER_BUSY'),
  noIdleLimit,
  longWork,
]
const historyGuards = [vault('MERGE_UNAVAILABLE', 'Merge recovery storage is unavailable on this installation.')]

/** Without a journal, the `vault` guard rejects all requests. */
export function mergeRoutes(journal: MergeJournal | undefined): Route[] {
  // `accountId` is unknown because it comes straight from the body or the query. The `!` holds as
  // long as the guards of a route include `vault`, so a new route needs it too.
  const merges = ({ connection }: Pick<SignedInExchange, 'connection'>, accountId: unknown) =>
    new ContactMerges(connection, accountId, journal!)
  return [
    post('api/contact-merge-review', mergeGuards, (exchange) =>
      merges(exchange, exchange.body.accountId).review(exchange.body),
    ),
    post('api/contact-merge-prepare', mergeGuards, (exchange) =>
      merges(exchange, exchange.body.accountId).prepare(exchange.body, exchange.body.reviewHash),
    ),
    post('api/contact-merge-step', mergeGuards, (exchange) =>
      merges(exchange, exchange.body.accountId).step(exchange.body.id, exchange.body.revision),
    ),
    post('api/contact-merge-check', mergeGuards, (exchange) =>
      merges(exchange, exchange.body.accountId).resolve(exchange.body.id),
    ),
    post('api/contact-merge-removal-review', mergeGuards, (exchange) =>
      merges(exchange, exchange.body.accountId).removalReview(exchange.body.id),
    ),
    post('api/contact-merge-removal-approve', mergeGuards, (exchange) => {
      // The removal review supplies this revision and hash, which ties the approval to the state
      // that was shown.
      const { accountId, id, revision, reviewHash } = exchange.body
      return merges(exchange, accountId).approveRemoval(id, revision, reviewHash)
    }),
    post('api/contact-merge-abandon', mergeGuards, (exchange) =>
      merges(exchange, exchange.body.accountId).abandon(exchange.body.id, exchange.body.revision),
    ),
    post('api/contact-merge-forget', mergeGuards, (exchange) =>
      merges(exchange, exchange.body.accountId).forget(exchange.body.id, exchange.body.revision),
    ),
    get('api/contact-merge-history', historyGuards, (exchange) => ({
      items: merges(exchange, exchange.query.get('accountId')).history(),
    })),
    get('api/contact-merge-backup', historyGuards, (exchange) =>
      merges(exchange, exchange.query.get('accountId')).backup(exchange.query.get('id')),
    ),
  ]
}
