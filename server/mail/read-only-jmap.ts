/*
 * Reads folders, message lists, conversations and their summaries over JMAP for the accounts of
 * one session. The reads here go through `call`, which checks the account, the method and the
 * needed capabilities before anything is sent, and turns a failed outcome into a Failure. Lists
 * are read in two steps, first the ids and then the objects in batches of the session's size, and
 * message rows are put back into the order of their ids. Paged reads compare the state the caller
 * got earlier with the current one, so pages of different lists aren't mixed.
 */
import { type JsonObject, text, whole } from '../../shared/json.ts'
import type { ConversationPage, Mailbox, MessagePage, MessageSummary } from '../../shared/mail.ts'
import type { MailAccount } from '../../shared/session.ts'
import type { ServerEntry } from '../config-types.ts'
import { batches, foundIds, foundObjects, inOrder, invalidAnswer } from '../jmap/answers.ts'
import { MAIL, MAIL_SHARE, QUOTA, SUBMISSION } from '../jmap/capabilities.ts'
import { Failure } from '../jmap/failure.ts'
import { callMethod, type JmapConnection, type MethodOutcome } from '../jmap/method-call.ts'
import { nextPosition, sameList, wholeList } from '../jmap/paged-read.ts'
import { type Fetcher, THREAD_MEMBER_LIMIT } from '../jmap/protocol.ts'
import type { JmapDiscovery } from '../jmap/session.ts'
import { LONGEST_LIST, type MessageListOptions, messageQuery } from './message-query.ts'
import { threadMembers, withThreads } from './thread-summaries.ts'

/**
 * The complete list of methods that `call` lets through. Adding a method that writes would break
 * the promise that this class only reads.
 */
const READS = new Set([
  'Email/changes',
  'Thread/get',
  'Mailbox/query',
  'Mailbox/get',
  'Email/query',
  'Email/get',
  'Identity/get',
  'Quota/get',
])
/**
 * The text of the MAILBOX_LIMIT failure repeats this number.
 */
const MOST_FOLDERS = 10_000
const CONVERSATION_PAGE = 25
const FOLDER_PROPERTIES = ['id', 'name', 'parentId', 'role', 'sortOrder', 'totalEmails', 'unreadEmails', 'myRights']
/**
 * Besides being shown, `threadId` is needed to look up the conversations of a page and to check
 * that a message belongs to the requested one.
 */
const SUMMARY_PROPERTIES = [
  'id',
  'threadId',
  'mailboxIds',
  'keywords',
  'from',
  'to',
  'subject',
  'receivedAt',
  'preview',
  'hasAttachment',
]

/** Reads one user's mail. Built for a single request; the services that also write extend it. */
export class ReadOnlyJmap implements JmapConnection {
  readonly server: ServerEntry
  readonly session: JmapDiscovery
  readonly authorization: () => string | Promise<string>
  readonly fetcher: Fetcher

  constructor(
    server: ServerEntry,
    session: JmapDiscovery,
    authorization: () => string | Promise<string>,
    fetcher: Fetcher = fetch,
  ) {
    this.server = server
    this.session = session
    this.authorization = authorization
    this.fetcher = fetcher
  }

  /** Refuses an id that is none of the connection's mail accounts. */
  account(id: unknown): asserts id is string {
    // The assertion in the signature holds because mailAccount throws for an unknown id.
    this.mailAccount(id)
  }

  mailAccount(id: unknown): MailAccount {
    const account = this.session.accounts.find((each) => each.id === id)
    if (!account) throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
    return account
  }

  /** One method call that changes nothing. */
  async call(method: string, accountId: string, args: JsonObject = {}): Promise<JsonObject> {
    this.account(accountId)
    if (!READS.has(method)) throw new Failure(405, 'READ_ONLY', 'This build only reads mail.')
    // May throw as well, if the account lacks the capability that the method needs, so no request
    // is made in that case.
    const using = this.#capabilities(method, accountId)
    const outcome = await callMethod(this, { method, accountId, args, using, callId: 'tavro' })
    if (outcome.kind === 'answer') return outcome.args
    throw readFailure(method, outcome)
  }

  quotaAvailable(accountId: string): boolean {
    return this.#offers(accountId, QUOTA)
  }

  /**
   * Reads the ids page by page and the folders of each page as they arrive. A failure on any page
   * rejects the whole call, so callers never get part of the folders.
   */
  async mailboxes(accountId: string): Promise<{ items: Mailbox[] }> {
    const readPage = async (position: number) => {
      const answer = await this.call('Mailbox/query', accountId, {
        position,
        limit: this.session.batchSize,
        calculateTotal: true,
        sort: [
          { property: 'sortOrder', isAscending: true },
          { property: 'name', isAscending: true },
        ],
      })
      return { ids: foundIds(answer, 'Invalid mailbox list.'), state: answer.queryState, total: answer.total }
    }
    const folders = wholeList(readPage, {
      most: MOST_FOLDERS,
      changed: 'Folders changed while loading. Refresh this view.',
      tooLong: () => new Failure(502, 'MAILBOX_LIMIT', 'This account exceeds the current 10,000-folder limit.'),
    })
    const items: Mailbox[] = []
    // Each page fits into one Mailbox/get call, since readPage asks for at most batchSize ids.
    for await (const ids of folders) {
      const answer = await this.call('Mailbox/get', accountId, { ids, properties: FOLDER_PROPERTIES })
      items.push(...foundObjects<Mailbox>(answer, 'Invalid mailbox data.'))
    }
    return { items }
  }

  /** One page of a folder or of a search. */
  async messages(accountId: string, options: MessageListOptions = {}): Promise<MessagePage> {
    const { position = 0, reverse = false, mailboxId, excludeMailboxId } = options
    const { filter, grouped } = messageQuery(options)
    const answer = await this.call('Email/query', accountId, {
      filter,
      position,
      limit: this.session.batchSize,
      sort: [{ property: 'receivedAt', isAscending: reverse }],
      calculateTotal: true,
      collapseThreads: grouped,
    })
    const ids = foundIds(answer, 'Invalid message list.')
    const { queryState } = answer
    if (typeof queryState !== 'string') throw invalidAnswer('Invalid message list.')
    // The caller passes back the queryState of an earlier page. Positions only make sense within
    // an unchanged list, otherwise messages could be repeated or left out between pages.
    sameList({ position, state: options.queryState }, queryState, 'Mail changed while loading. Refresh this view.')

    // JMAP servers may return the objects of a get call in any order, so the order of the query is
    // restored.
    const items = inOrder(ids, await this.#summaries(accountId, ids, 'Invalid message summaries.'))
    // A missing or malformed total doesn't fail the page. It becomes null, and the next position
    // is then worked out without it.
    const total = whole(answer.total) ? answer.total : null
    // Conversation details are added only for a grouped list of one folder. A grouped search
    // without a mailboxId keeps its plain rows.
    return {
      items: grouped && mailboxId ? await this.threadSummaries(accountId, items, mailboxId, excludeMailboxId) : items,
      ...(grouped && { grouped }),
      queryState,
      total,
      nextPosition: nextPosition(position, ids.length, total),
    }
  }

  /** Adds to each row of a folder page what else its conversation holds. */
  async threadSummaries(
    accountId: string,
    items: MessageSummary[],
    mailboxId: string,
    excludeMailboxId?: string,
  ): Promise<MessageSummary[]> {
    // Rows of the same conversation share a threadId, so each conversation is looked up once.
    const threads = await this.#threads(accountId, [...new Set(items.map(({ threadId }) => threadId))])
    const wanted = threadMembers(threads, items)
    // Limits how many further messages one page can load. Were the limit 100, 130 wanted ids would
    // give 100 read and 30 skipped. The skipped ids are passed on, so withThreads can tell them
    // from messages that were read.
    const read = wanted.slice(0, THREAD_MEMBER_LIMIT)
    const members = inOrder(read, await this.#summaries(accountId, read, 'Invalid conversation messages.'))
    const skipped = new Set(wanted.slice(THREAD_MEMBER_LIMIT))
    return withThreads(items, { threads, members, skipped, mailboxId, excludeMailboxId })
  }

  /** One page of the messages of a conversation, newest first. */
  async conversation(accountId: string, id: string, position = 0, state?: string | null): Promise<ConversationPage> {
    // Checked before any request, as both values come from the caller.
    if (!text(id, 1024) || !whole(position, 0, LONGEST_LIST))
      throw new Failure(400, 'INVALID_THREAD', 'Invalid conversation.')
    const answer = await this.call('Thread/get', accountId, { ids: [id] })
    const thread = foundObjects(answer, 'Invalid conversation data.').find((each) => each.id === id)
    if (!thread) throw new Failure(404, 'THREAD_GONE', 'This conversation is no longer available.')
    if (!messageIds(thread.emailIds) || typeof answer.state !== 'string')
      throw invalidAnswer('Invalid conversation data.')
    sameList(
      { position, state, stateNeeded: true },
      answer.state,
      'This conversation changed. Reload it to see the latest messages.',
    )

    // Servers list a conversation oldest first.
    const ids = [...new Set(thread.emailIds)].reverse()
    // With 60 messages and a batch size of 100, positions 0, 25 and 50 give pages of 25, 25 and
    // 10. A position past the end gives an empty page.
    const page = ids.slice(position, position + Math.min(this.session.batchSize, CONVERSATION_PAGE))
    const list = await this.#summaries(accountId, page, 'Invalid conversation messages.')
    // Refuses messages of another conversation or ones that weren't asked for. Missing messages
    // are accepted, and nextPosition counts the ids of the page rather than the messages returned,
    // so paging stays aligned.
    if (list.some((message) => message.threadId !== id || !page.includes(message.id)))
      throw invalidAnswer('Invalid conversation messages.')
    return {
      items: inOrder(page, list),
      total: ids.length,
      state: answer.state,
      nextPosition: nextPosition(position, page.length, ids.length),
    }
  }

  /**
   * Maps each conversation to its message ids without duplicates. Unlike `conversation`, it leaves
   * out an entry with malformed message ids instead of failing, so one bad conversation doesn't
   * cost the whole page.
   */
  async #threads(accountId: string, threadIds: unknown[]): Promise<Map<string, string[]>> {
    const threads = new Map<string, string[]>()
    const wanted = threadIds.filter((id) => text(id, 1024))
    for (const ids of batches(wanted, this.session.batchSize)) {
      const answer = await this.call('Thread/get', accountId, { ids })
      for (const thread of inOrder(ids, foundObjects(answer, 'Invalid conversation data.')))
        if (messageIds(thread.emailIds)) threads.set(String(thread.id), [...new Set(thread.emailIds)])
    }
    return threads
  }

  /**
   * The result follows the server's order within each batch, so callers that need the order of
   * `ids` have to restore it. `complaint` is the message used if an answer is malformed.
   */
  async #summaries(accountId: string, ids: string[], complaint: string): Promise<MessageSummary[]> {
    const list: MessageSummary[] = []
    for (const batch of batches(ids, this.session.batchSize)) {
      const answer = await this.call('Email/get', accountId, { ids: batch, properties: SUMMARY_PROPERTIES })
      list.push(...foundObjects<MessageSummary>(answer, complaint))
    }
    return list
  }

  /** Whether both the mail server and this account of it offer something. */
  #offers(accountId: string, capability: string): boolean {
    const account = this.session.accounts.find(({ id }) => id === accountId)
    return this.session.capabilities.includes(capability) && account?.capabilities.includes(capability) === true
  }

  /**
   * JMAP servers reject a request that names a capability they don't support, so optional ones are
   * added only if the session lists them. Quota/get and Identity/get can't work without theirs and
   * fail with 403 instead.
   */
  #capabilities(method: string, accountId: string): string[] {
    if (method.startsWith('Mailbox/'))
      return this.session.accountCapabilities[accountId]?.[MAIL_SHARE] ? [MAIL, MAIL_SHARE] : [MAIL]
    if (method === 'Quota/get') {
      if (this.quotaAvailable(accountId)) return [MAIL, QUOTA]
      throw new Failure(403, 'QUOTA_UNAVAILABLE', 'This account does not report storage use.')
    }
    if (method === 'Identity/get') {
      if (this.#offers(accountId, SUBMISSION)) return [MAIL, SUBMISSION]
      throw new Failure(403, 'SUBMISSION_UNAVAILABLE', 'This account does not provide mail submission.')
    }
    return [MAIL]
  }
}

/**
 * An empty array passes, so a conversation without messages gives an empty page with a total of 0.
 */
function messageIds(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((id) => text(id))
}

/**
 * Outcomes other than a method error have no type and end in the general 502. Expired history has
 * its own 409 code, so callers can tell it from a failed read.
 */
function readFailure(method: string, outcome: MethodOutcome): Failure {
  const type = outcome.kind === 'error' ? outcome.type : ''
  if (method === 'Email/changes' && type === 'cannotCalculateChanges')
    return new Failure(409, 'CHANGES_EXPIRED', 'Mail update history expired.')
  if (type === 'forbidden' || type === 'accountReadOnly')
    return new Failure(403, 'PERMISSION_DENIED', 'This account does not permit that read operation.')
  return new Failure(502, 'METHOD_FAILED', 'The mail server could not complete this read operation.')
}
