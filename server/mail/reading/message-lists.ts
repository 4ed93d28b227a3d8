import { isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { listOf, optional, record } from '../../../shared/lib/record.ts'
import type {
  ConversationContents,
  ConversationPage,
  ConversationRow,
  MessagePage,
  MessageSummary,
  ThreadMember,
} from '../../../shared/mail/mail.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { isCyrus } from '../../jmap/discovery.ts'
import { isId } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import {
  checkListState,
  nextPosition,
  type PageStart,
  pageCursor,
  readFromCursor,
  refreshRequired,
} from '../../jmap/paged-read.ts'
import { THREAD_MEMBER_LIMIT } from '../../jmap/protocol.ts'
import { idsIn, invalidResponse, isIdList, objectIn, objectsIn, orderByIds } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { addConversations, type Conversations, MEMBER_PROPERTIES } from './conversations.ts'
import { spellingsOf, withNormalizedKeywords } from './keywords.ts'
import {
  MAX_LIST_LENGTH,
  MAX_PAGE_SIZE,
  type MessageListOptions,
  messageQuery,
  toCyrusFilter,
} from './message-query.ts'
import { messageSummary, SUMMARY_PROPERTIES, SUMMARY_WITH_PARTS } from './message-record.ts'
import { correctAttachmentFlags, PART_COUNT_PROPERTIES } from './part-count.ts'
import type { ReadOnlyJmap } from './read-only-jmap.ts'
import { isTooLarge, readSummaries } from './read-summaries.ts'

const CONVERSATION_PAGE_SIZE = 25
/** A list state with this prefix belongs to a search whose filter excludes a folder. */
const EXCLUDING_STATE_PREFIX = 'apart '

/** The request body for `conversations` before validation. */
export type ConversationsRequest = { [Field in 'rows' | 'mailboxId' | 'excludeMailboxId']?: unknown }

const isRowList = listOf(record<ConversationRow>({ id: isId, threadId: isId }), MAX_PAGE_SIZE)
const isOptionalId = optional(isId)

/** Lists the messages of folders, searches and conversations, for `ReadOnlyJmap`. */
export class MessageLists {
  readonly #mail: ReadOnlyJmap

  constructor(mail: ReadOnlyJmap) {
    this.#mail = mail
  }

  /**
   * Returns a page of a folder or search, with the conversations of its messages.
   * It is slow for mail servers to exclude messages that are also in another folder, and there are rarely any. So the
   * filter only excludes the folder if a page contains such a message. The following pages then use the same filter.
   */
  async messages(options: MessageListOptions = {}): Promise<MessagePage> {
    const { mailboxId, excludeMailboxId, query = '', search } = options
    const { isStalwart } = this.#mail.connection
    const excludingQuery = messageQuery(options, {
      isStalwart,
      spellingsOf: (keyword) => spellingsOf(this.#mail.connection, keyword),
    })
    if (!mailboxId || !excludeMailboxId || query.trim() || search) return this.#messagePage(options, excludingQuery)

    let state = options.queryState
    if (!state?.startsWith(EXCLUDING_STATE_PREFIX)) {
      const page = await this.#messagePage(options, messageQuery({ ...options, excludeMailboxId: undefined }))
      if (!page.items.some(({ mailboxIds }) => mailboxIds?.[excludeMailboxId])) return page
      // This state was just checked, and the other filter may have a different one.
      state = undefined
    }
    const page = await this.#messagePage(
      { ...options, queryState: state?.slice(EXCLUDING_STATE_PREFIX.length) },
      excludingQuery,
    )
    return { ...page, queryState: EXCLUDING_STATE_PREFIX + page.queryState }
  }

  async #messagePage(
    { position = 0, limit, reverse = false, mailboxId, excludeMailboxId, rowsFirst, ...options }: MessageListOptions,
    { filter, grouped }: ReturnType<typeof messageQuery>,
  ): Promise<MessagePage> {
    const { server, session } = this.#mail.connection
    // With IMAP servers, the requested size is ignored, since each row is read separately.
    const usesRequestedSize = limit !== undefined && server.kind !== 'imap'
    const pageSize = usesRequestedSize ? Math.min(limit, maxObjectsPerCall(this.#mail.connection)) : session.batchSize
    const query = this.#mail.call('Email/query', {
      filter: isCyrus(session) ? toCyrusFilter(filter) : filter,
      position,
      limit: pageSize,
      sort: [{ property: 'receivedAt', isAscending: reverse }],
      calculateTotal: true,
      collapseThreads: grouped,
    })
    const emails = this.#mail.call('Email/get', { ids: resultReference(query, '/ids', pageSize), ...this.#rowRequest })
    // The bridge reads them together with the rows anyway.
    const includesConversations = grouped && !(rowsFirst && server.kind !== 'imap')
    const conversationRequest = includesConversations
      ? awaitLater(this.#conversations(resultReference(emails, '/list/*/threadId')))
      : undefined

    const response = await query
    const { queryState } = response
    // Some servers return more rows than requested.
    const ids = idsIn(response, 'Invalid message list.').slice(0, pageSize)
    if (typeof queryState !== 'string') throw invalidResponse('Invalid message list.')
    checkListState(
      { position, state: options.queryState },
      queryState,
      'Mail changed while loading. Refresh this view.',
    )

    const items = orderByIds(ids, await this.#summaries(ids, emails))
    const total = isWholeNumber(response.total) ? response.total : null
    const conversations = conversationRequest?.catch((error) => {
      if (!isTooLarge(error)) throw error
      return this.#conversations([...new Set(items.map(({ threadId }) => threadId))])
    })
    return {
      items:
        conversations && mailboxId ? addConversations(items, await conversations, mailboxId, excludeMailboxId) : items,
      ...(grouped && { grouped }),
      queryState,
      total,
      nextPosition: nextPosition(position, ids.length, total),
    }
  }

  async #summaries(ids: string[], request: Promise<JsonObject>): Promise<MessageSummary[]> {
    const { isStalwart } = this.#mail.connection
    const properties = isStalwart ? [...SUMMARY_PROPERTIES, ...PART_COUNT_PROPERTIES] : SUMMARY_PROPERTIES
    const rows = await readSummaries(this.#mail.call, ids, properties, request)
    const correctedRows = isStalwart ? await correctAttachmentFlags(this.#mail, rows) : rows
    return (correctedRows as unknown as MessageSummary[]).map((row) =>
      messageSummary(withNormalizedKeywords(this.#mail.connection, row)),
    )
  }

  /** The bridge already distinguishes attachments from inline images. */
  get #rowRequest(): JsonObject {
    const { server, isStalwart } = this.#mail.connection
    if (isStalwart) return { properties: [...SUMMARY_PROPERTIES, ...PART_COUNT_PROPERTIES] }
    return server.kind === 'imap' ? { properties: SUMMARY_PROPERTIES } : SUMMARY_WITH_PARTS
  }

  /**
   * Returns the conversations for rows that were loaded without them, since some mail servers take longer for these
   * than for the rows.
   */
  async conversations({
    rows,
    mailboxId,
    excludeMailboxId,
  }: ConversationsRequest): Promise<{ items: ConversationContents[] }> {
    if (!isRowList(rows) || !isId(mailboxId) || !isOptionalId(excludeMailboxId))
      throw new Failure(400, 'INVALID_THREAD', 'Invalid conversation.')
    const conversations = await this.#conversations([...new Set(rows.map(({ threadId }) => threadId))])
    return { items: addConversations(rows, conversations, mailboxId, excludeMailboxId) }
  }

  /** Reads conversations with those properties of their messages that rows need. */
  async #conversations(ids: unknown): Promise<Conversations> {
    const threadRequest = this.#mail.call('Thread/get', { ids })
    const members = this.#mail.call('Email/get', {
      ids: resultReference(threadRequest, '/list/*/emailIds', THREAD_MEMBER_LIMIT),
      properties: MEMBER_PROPERTIES,
    })
    const threads = new Map<string, string[]>()
    for (const { id, emailIds } of objectsIn(await threadRequest, 'Invalid conversation data.'))
      if (isIdList(emailIds)) threads.set(String(id), [...new Set(emailIds)])
    const messages = objectsIn<ThreadMember>(await members, 'Invalid conversation messages.')
    return { threads, members: messages.map((member) => withNormalizedKeywords(this.#mail.connection, member)) }
  }

  /** Returns a page of the messages in a conversation, newest first. */
  async conversation(id: string, position = 0, state?: string | null): Promise<ConversationPage> {
    if (!isId(id) || !isWholeNumber(position, 0, MAX_LIST_LENGTH))
      throw new Failure(400, 'INVALID_THREAD', 'Invalid conversation.')
    const threadRequest = this.#mail.call('Thread/get', { ids: [id] })
    // Most conversations fit on one page, which is read in the same request.
    const firstIds = resultReference(threadRequest, '/list/*/emailIds', CONVERSATION_PAGE_SIZE)
    const firstEmails =
      position === 0 ? this.#mail.call('Email/get', { ids: firstIds, ...this.#rowRequest }) : undefined
    const response = await threadRequest
    const thread = objectIn(response, id)
    if (!thread) throw new Failure(404, 'THREAD_GONE', 'This conversation is no longer available.')
    if (!isIdList(thread.emailIds)) throw invalidResponse('Invalid conversation data.')

    // Servers return the oldest message first.
    const ids = [...new Set(thread.emailIds)].reverse()
    const start = position === 0 ? 0 : await findPageStart(ids, position, state ?? '')
    const pageIds = ids.slice(start, start + Math.min(this.#mail.connection.session.batchSize, CONVERSATION_PAGE_SIZE))
    const isOnlyPage = pageIds.length === ids.length
    const emails = (isOnlyPage && firstEmails) || this.#mail.call('Email/get', { ids: pageIds, ...this.#rowRequest })
    const list = await this.#summaries(pageIds, emails)
    if (list.some((message) => message.threadId !== id || !pageIds.includes(message.id)))
      throw invalidResponse('Invalid conversation messages.')
    return {
      items: orderByIds(pageIds, list),
      total: ids.length,
      state: pageCursor(pageIds, start),
      nextPosition: nextPosition(start, pageIds.length, ids.length),
    }
  }
}

/** Returns the index at which the next page starts. New replies may have shifted it. */
function findPageStart(ids: string[], position: number, cursor: string): Promise<number> {
  const changed = () => refreshRequired('This conversation changed. Reload it to see the latest messages.')
  const resolveStart = async (pageStart: PageStart) => {
    if (!('anchor' in pageStart)) return pageStart.position
    const index = ids.indexOf(pageStart.anchor)
    if (index < 0) throw changed()
    return index + pageStart.anchorOffset
  }
  return readFromCursor(position, cursor, resolveStart, changed)
}
