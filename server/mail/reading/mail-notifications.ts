/*
 * Turns changes in a mail account into short items for notifications. A caller without a position
 * gets one from `baseline`, then passes it to `updates` and continues from the state that comes
 * back, since nothing is remembered here between calls. `latest` needs no position and queries the
 * mail server by time instead. Both ways look only at Inboxes whose messages may be read, and
 * build their items with `newMailItem`, which limits the length of texts from senders.
 */
import { type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { visibleLine } from '../../../shared/lib/plain-text.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import type { LatestMailSummary, MailNotificationBatch, NewMailItem } from '../../../shared/mail/notifications.ts'
import { changesSince, isState } from '../../jmap/changes.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { idsIn, invalidResponse } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'
import { readSummaries } from './read-summaries.ts'

const MAX_TEXT_LENGTH = 240
const MAX_CHANGES = 100
const RECENT_MS = 15 * 60_000
const IGNORED_KEYWORDS = ['$seen', '$draft', '$junk']
const INVALID_SUMMARIES = 'The server returned invalid mail summaries.'

/** Finds new messages. The caller stores its position, which is a JMAP state. */
export class MailNotifications {
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = new ReadOnlyJmap(connection, accountId)
  }

  /** Returns the current position, for callers that don't have one yet. */
  async baseline(): Promise<MailNotificationBatch> {
    // With an empty list of ids, JMAP returns no messages but still the current state.
    const { state } = await this.#mail.call('Email/get', { ids: [], properties: ['id'] })
    if (!isState(state)) throw invalidResponse('Mail updates are temporarily unavailable.')
    return { state, reset: true, hasMore: false, items: [] }
  }

  /** Returns the unread messages that have arrived in an Inbox since a position. */
  async updates(position?: string | null): Promise<MailNotificationBatch> {
    // An empty or missing position starts at the present, so mail that is already there isn't
    // announced.
    if (!position) return this.baseline()
    if (!isState(position)) throw new Failure(400, 'INVALID_STATE', 'Invalid mail update position.')
    const invalid = () => invalidResponse('The server returned an invalid mail update.')
    const changes = await changesSince(this.#mail.call, 'Email', { since: position, max: MAX_CHANGES }, invalid)
    // Without a list of changes, the position is replaced by the current one and `reset` is true.
    // Messages that arrived in between are not in `items`.
    if (!changes) return this.baseline()
    // Only created messages count, so one that was just moved to an Inbox or marked as unread is
    // not reported.
    const items = await this.#newItems([...new Set(changes.created)])
    return { state: changes.newState, reset: false, hasMore: changes.hasMoreChanges, items }
  }

  /** Returns the newest unread message of the last 15 minutes, for a notification while the app is closed. */
  async latest(now = Date.now()): Promise<LatestMailSummary> {
    const [inbox] = await this.#inboxes()
    if (!inbox) return { item: null }
    // The milliseconds are removed: at 12:00:30.250Z, the filter gets 11:45:30Z.
    const after = new Date(now - RECENT_MS).toISOString().replace(/\.\d+/, '')
    // Two ids are enough to tell a single new message from several, so `count` is not a total.
    const response = await this.#mail.call('Email/query', {
      filter: {
        operator: 'AND',
        conditions: [{ inMailbox: inbox.id }, { notKeyword: '$seen' }, { notKeyword: '$draft' }, { after }],
      },
      sort: [{ property: 'receivedAt', isAscending: false }],
      limit: 2,
      calculateTotal: false,
    })
    const ids = idsIn(response, INVALID_SUMMARIES)
    // The message may be gone since the query, in which case the result is the same as for no new
    // mail.
    const newest = ids[0] && (await this.#mail.email(ids[0], { properties: ['id', 'from', 'subject', 'receivedAt'] }))
    return newest ? { count: ids.length, item: newMailItem(newest) } : { item: null, count: 0 }
  }

  async #newItems(ids: string[]): Promise<NewMailItem[]> {
    // Without new ids, the folders aren't requested either.
    const inboxes = ids.length ? await this.#inboxes() : []
    if (inboxes.length === 0) return []
    const properties = ['id', 'mailboxIds', 'keywords', 'from', 'subject', 'receivedAt']
    const messages = await readSummaries(this.#mail.call, ids, properties)
    // One message that wasn't asked for rejects the whole batch, while missing ones are tolerated,
    // since they may have been deleted meanwhile.
    if (messages.some(({ id }) => !ids.includes(String(id)))) throw invalidResponse(INVALID_SUMMARIES)
    return messages.filter((message) => isNewIn(inboxes, message)).map(newMailItem)
  }

  async #inboxes(): Promise<Mailbox[]> {
    const { items } = await this.#mail.mailboxes()
    return items.filter(({ role, myRights }) => role === 'inbox' && myRights?.mayReadItems === true)
  }
}

function isNewIn(inboxes: Mailbox[], { mailboxIds, keywords }: JsonObject): boolean {
  const [folders, keywordList] = [trueKeys(mailboxIds), trueKeys(keywords)]
  return (
    inboxes.some(({ id }) => folders.includes(id)) && !keywordList.some((keyword) => IGNORED_KEYWORDS.includes(keyword))
  )
}

function newMailItem({ id, from, subject, receivedAt }: JsonObject): NewMailItem {
  const sender: unknown = Array.isArray(from) ? from[0] : undefined
  const { name, email } = objectOf(sender)
  return {
    id: String(id),
    sender: displayText(name || email) || 'Unknown sender',
    subject: displayText(subject) || '(No subject)',
    receivedAt: typeof receivedAt === 'string' ? receivedAt : null,
  }
}

function displayText(value: unknown): string {
  // Cut after cleaning, so that the limit applies to the text that is shown.
  return typeof value === 'string' ? visibleLine(value).slice(0, MAX_TEXT_LENGTH) : ''
}
