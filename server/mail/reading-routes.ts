import { type Route, read, type SignedInExchange } from '../http/route.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'

export const readingRoutes: Route[] = [
  read('api/mailboxes', [], (exchange) => mail(exchange).mailboxes(account(exchange))),
  read('api/messages', [], (exchange) => {
    const { query } = exchange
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
    return mail(exchange).conversation(account(exchange), query.get('id') ?? '', position(query), query.get('state'))
  }),
]

function mail({ service }: SignedInExchange): ReadOnlyJmap {
  return new ReadOnlyJmap(...service)
}

/** The services refuse an account that is not there. */
function account({ query }: SignedInExchange): string {
  return query.get('accountId') ?? ''
}

function position(query: URLSearchParams): number {
  return Number(query.get('position') || 0)
}
