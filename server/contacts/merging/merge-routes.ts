import { body, bufferedDownloadGate, csrf, longWork, noIdleLimit, originCheck, vault } from '../../http/guards.ts'
import { get, post, type Route, type SignedInExchange } from '../../http/route.ts'
import { ContactMerges } from './contact-merges.ts'
import type { MergeJournal } from './merge-journal.ts'

const MERGE_LIMIT = 524_288
const merging = [
  originCheck,
  csrf('Reconnect before reviewing contact merges.'),
  vault('MERGE_UNAVAILABLE', 'Merging requires persistent recovery storage on this Tavro installation.'),
  body(MERGE_LIMIT),
  // It reads whole address books, with their pictures.
  bufferedDownloadGate('FILE_TRANSFER_BUSY'),
  noIdleLimit,
  longWork,
]
const stored = [vault('MERGE_UNAVAILABLE', 'Merge recovery storage is unavailable on this installation.')]

/** Without a journal every request is refused by its guards. */
export function mergeRoutes(journal: MergeJournal | undefined): Route[] {
  const merges = ({ mailServer }: Pick<SignedInExchange, 'mailServer'>, accountId: unknown) =>
    new ContactMerges(mailServer, accountId, journal!)
  return [
    post('api/contact-merge-review', merging, (exchange) =>
      merges(exchange, exchange.body.accountId).review(exchange.body),
    ),
    post('api/contact-merge-prepare', merging, (exchange) =>
      merges(exchange, exchange.body.accountId).prepare(exchange.body, exchange.body.reviewHash),
    ),
    post('api/contact-merge-step', merging, (exchange) =>
      merges(exchange, exchange.body.accountId).step(exchange.body.id, exchange.body.revision),
    ),
    post('api/contact-merge-check', merging, (exchange) =>
      merges(exchange, exchange.body.accountId).check(exchange.body.id),
    ),
    post('api/contact-merge-removal-review', merging, (exchange) =>
      merges(exchange, exchange.body.accountId).removalReview(exchange.body.id),
    ),
    post('api/contact-merge-removal-approve', merging, (exchange) => {
      const { accountId, id, revision, reviewHash } = exchange.body
      return merges(exchange, accountId).approveRemoval(id, revision, reviewHash)
    }),
    post('api/contact-merge-abandon', merging, (exchange) =>
      merges(exchange, exchange.body.accountId).abandon(exchange.body.id, exchange.body.revision),
    ),
    post('api/contact-merge-forget', merging, (exchange) =>
      merges(exchange, exchange.body.accountId).forget(exchange.body.id, exchange.body.revision),
    ),
    get('api/contact-merge-history', stored, (exchange) => ({
      items: merges(exchange, exchange.query.get('accountId')).history(),
    })),
    get('api/contact-merge-backup', stored, (exchange) =>
      merges(exchange, exchange.query.get('accountId')).backup(exchange.query.get('id')),
    ),
  ]
}
