import type { MailAccount } from '../../../shared/accounts/session.ts'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { INLINE_IMAGE_LIMIT, rasterTypeOf } from '../../../shared/lib/image-bytes.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { listOf, optional, record } from '../../../shared/lib/record.ts'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import type {
  ConversationContents,
  ConversationPage,
  ConversationRow,
  InlineImage,
  Mailbox,
  MessagePage,
  MessageSummary,
  QuotaItem,
  ThreadMember,
  WritingOptions,
} from '../../../shared/mail/mail.ts'
import { isPartId } from '../../../shared/mail/mail-body-files.ts'
import { logMissingDomain, senderAddress } from '../../bridge/senders/mail-address.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { getBlobObjects } from '../../jmap/blob-batches.ts'
import { BLOB, MAIL, MAIL_SHARE, QUOTA, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isCyrus, type JmapDiscovery } from '../../jmap/discovery.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { isId } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import {
  checkListState,
  nextPosition,
  type PageStart,
  pageCursor,
  readFromCursor,
  readWholeList,
  refreshRequired,
} from '../../jmap/paged-read.ts'
import { REQUEST_TIMEOUT_MS, type RequestLimits, THREAD_MEMBER_LIMIT } from '../../jmap/protocol.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { idsIn, invalidResponse, isIdList, objectIn, objectsIn, orderByIds } from '../../jmap/responses.ts'
import { type BlobAddress, downloadTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { addConversations, type Conversations, MEMBER_PROPERTIES } from './conversations.ts'
import { embeddedImage } from './embedded-image.ts'
import { joinFlowedLines } from './flowed-text.ts'
import { spellingsOf, withNormalizedKeywords } from './keywords.ts'
import {
  MAX_LIST_LENGTH,
  MAX_PAGE_SIZE,
  type MessageListOptions,
  messageQuery,
  toCyrusFilter,
} from './message-query.ts'
import {
  MESSAGE_PROPERTIES,
  messageSummary,
  type StoredMessage,
  SUMMARY_PROPERTIES,
  SUMMARY_WITH_PARTS,
} from './message-record.ts'
import { addMissingText, mayHaveTooManyParts, type OriginalPart, originalParts } from './original-parts.ts'
import { checkPartCount, correctAttachmentFlags, isKnownSafe, PART_COUNT_PROPERTIES } from './part-count.ts'
import { quotaItems } from './quota-items.ts'
import { readFailures } from './read-failures.ts'
import { isTooLarge, readSummaries } from './read-summaries.ts'
import { NAME_HEADERS, restoreFileNames } from './restore-file-names.ts'
import { restoreHeaders } from './restore-headers.ts'
import {
  MESSAGE_FILE_PROPERTIES,
  messageFile,
  PART_FILE_PROPERTIES,
  partFile,
  type StoredFile,
} from './stored-files.ts'
import { decodeUndeclaredTexts } from './undeclared-text.ts'
import { addUnlistedText } from './unlisted-text.ts'
import { IDENTITY_PROPERTIES, writingOptions } from './writing-options.ts'

const MAX_FOLDERS = 10_000
/** Base64 makes attachments a third larger. */
const MAX_SOURCE_SIZE = 1.5 * ATTACHMENT_LIMIT
const FOLDER_PAGE_SIZE = 500
const CONVERSATION_PAGE_SIZE = 25
/** A list state with this prefix belongs to a search whose filter excludes a folder. */
const EXCLUDING_STATE_PREFIX = 'apart '
const FOLDER_PROPERTIES = ['id', 'name', 'parentId', 'role', 'sortOrder', 'totalEmails', 'unreadEmails', 'myRights']
/** The maximum size of each body text in bytes, by the `preview` parameter. */
const MAX_BODY_BYTES = new Map([
  ['standard', 524_288],
  ['expanded', 2_097_152],
])

export interface WholeFile {
  name: string
  bytes: Buffer
}

interface BlobInfo {
  size: number
  /** The hash in hexadecimal. */
  sha256: string
}

interface EmailArguments extends JsonObject {
  properties: string[]
}

/** The error code and message for each problem with a file. */
type FileErrors = Record<'gone' | 'tooLarge' | 'incomplete', [code: string, message: string]>

/** The request body for `conversations` before validation. */
type ConversationsRequest = { [Field in 'rows' | 'mailboxId' | 'excludeMailboxId']?: unknown }

const isRowList = listOf(record<ConversationRow>({ id: isId, threadId: isId }), MAX_PAGE_SIZE)
const isOptionalId = optional(isId)

/** Reads the mail of an account. Services that write use it too. */
export class ReadOnlyJmap {
  readonly connection: JmapConnection
  readonly account: MailAccount
  /** Calls a read-only method. */
  readonly call: ReadCall

  /** Throws if the user has no mail account with this id. */
  constructor(connection: JmapConnection, accountId: unknown) {
    const account = connection.session.accounts.find(({ id }) => id === accountId)
    if (!account) throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
    this.connection = connection
    this.account = account
    this.call = readCall(connection, account.id, readRules(connection.session, account.id))
  }

  /** Returns how much of its storage the account uses. */
  async quota(): Promise<{ items: QuotaItem[] }> {
    if (!this.supports(QUOTA)) return { items: [] }
    const response = await this.call('Quota/get', { ids: null })
    return { items: quotaItems(objectsIn(response, 'Invalid quota data.')) }
  }

  async writingOptions(): Promise<WritingOptions> {
    const supportsSubmission = this.supports(SUBMISSION)
    const identityRequest = supportsSubmission ? this.#identities() : []
    const [identities, { items: mailboxes }] = await Promise.all([identityRequest, this.mailboxes()])
    const { server, session } = this.connection
    const { id: accountId, readOnly } = this.account
    return writingOptions({ server, session, accountId, readOnly, supportsSubmission, identities, mailboxes })
  }

  /** Returns undefined if the identities can't be read, as in some shared accounts that otherwise support sending. */
  async #identities(): Promise<JsonObject[] | undefined> {
    try {
      const response = await this.call('Identity/get', { properties: IDENTITY_PROPERTIES })
      return this.#withAddresses(objectsIn(response, 'Invalid sender identity data.'))
    } catch (error) {
      if (error instanceof Failure && error.code === 'PERMISSION_DENIED') return undefined
      throw error
    }
  }

  /** Cyrus doesn't report the addresses of users whose names have no domain. */
  #withAddresses(identities: JsonObject[]): JsonObject[] {
    const { server, session } = this.connection
    const address = senderAddress(session.username, server.emailDomain)
    if (!address && identities.some(({ email }) => email === '')) logMissingDomain(server)
    return identities
      .map((identity) => ({ ...identity, email: identity.email || address }))
      .filter(({ email }) => email)
  }

  async mailboxes(): Promise<{ items: Mailbox[] }> {
    const { items } = await this.folders()
    return { items }
  }

  /** Returns all folders. The state is undefined if it has changed between two pages. */
  async folders(): Promise<{ items: Mailbox[]; state?: string }> {
    const readPage = async (position: number) => {
      const query = this.call('Mailbox/query', {
        position,
        limit: FOLDER_PAGE_SIZE,
        calculateTotal: true,
        sort: [
          { property: 'sortOrder', isAscending: true },
          { property: 'name', isAscending: true },
        ],
      })
      const folders = this.call('Mailbox/get', { ids: resultReference(query, '/ids'), properties: FOLDER_PROPERTIES })
      const response = await query
      return {
        ids: idsIn(response, 'Invalid mailbox list.'),
        state: response.queryState,
        total: response.total,
        folders: await folders,
      }
    }
    const pages = await readWholeList(readPage, {
      maxLength: MAX_FOLDERS,
      changed: () => refreshRequired('Folders changed while loading. Refresh this view.'),
      tooLong: () => new Failure(502, 'MAILBOX_LIMIT', 'This account exceeds the current 10,000-folder limit.'),
    })
    const items = pages.flatMap(({ folders }) => objectsIn<Mailbox>(folders, 'Invalid mailbox data.'))
    const [state, ...others] = new Set(pages.map(({ folders }) => folders.state))
    return { items: await this.#countUnread(items), ...(typeof state === 'string' && others.length === 0 && { state }) }
  }

  /** In a shared folder, each user has their own unread messages. Cyrus counts those of its owner instead. */
  async #countUnread(folders: Mailbox[]): Promise<Mailbox[]> {
    const { session } = this.connection
    if (!isCyrus(session) || this.account.id === session.primaryAccountId) return folders
    const countInFolder = async (folder: Mailbox) => {
      // Here, Cyrus needs longer for an empty folder than for a large one.
      if (!folder.totalEmails) return folder
      const filter = { inMailbox: folder.id, notKeyword: '$seen' }
      const { total } = await this.call('Email/query', { filter, limit: 0, calculateTotal: true })
      return { ...folder, unreadEmails: isWholeNumber(total) ? total : folder.unreadEmails }
    }
    return Promise.all(folders.map(countInFolder))
  }

  /**
   * Returns a page of a folder or search, with the conversations of its messages.
   * It is slow for mail servers to exclude messages that are also in another folder, and there are rarely any. So the
   * filter only excludes the folder if a page contains such a message. The following pages then use the same filter.
   */
  async messages(options: MessageListOptions = {}): Promise<MessagePage> {
    const { mailboxId, excludeMailboxId, query = '', search } = options
    const { isStalwart } = this.connection
    const excludingQuery = messageQuery(options, {
      isStalwart,
      spellingsOf: (keyword) => spellingsOf(this.connection, keyword),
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
    const { server, session } = this.connection
    // With IMAP servers, the requested size is ignored, since each row is read separately.
    const usesRequestedSize = limit !== undefined && server.kind !== 'imap'
    const pageSize = usesRequestedSize ? Math.min(limit, maxObjectsPerCall(this.connection)) : session.batchSize
    const query = this.call('Email/query', {
      filter: isCyrus(session) ? toCyrusFilter(filter) : filter,
      position,
      limit: pageSize,
      sort: [{ property: 'receivedAt', isAscending: reverse }],
      calculateTotal: true,
      collapseThreads: grouped,
    })
    const emails = this.call('Email/get', { ids: resultReference(query, '/ids', pageSize), ...this.#rowRequest })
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
    const { isStalwart } = this.connection
    const properties = isStalwart ? [...SUMMARY_PROPERTIES, ...PART_COUNT_PROPERTIES] : SUMMARY_PROPERTIES
    const rows = await readSummaries(this.call, ids, properties, request)
    const correctedRows = isStalwart ? await correctAttachmentFlags(this, rows) : rows
    return (correctedRows as unknown as MessageSummary[]).map((row) =>
      messageSummary(withNormalizedKeywords(this.connection, row)),
    )
  }

  /** The bridge already distinguishes attachments from inline images. */
  get #rowRequest(): JsonObject {
    const { server, isStalwart } = this.connection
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
    const threadRequest = this.call('Thread/get', { ids })
    const members = this.call('Email/get', {
      ids: resultReference(threadRequest, '/list/*/emailIds', THREAD_MEMBER_LIMIT),
      properties: MEMBER_PROPERTIES,
    })
    const threads = new Map<string, string[]>()
    for (const { id, emailIds } of objectsIn(await threadRequest, 'Invalid conversation data.'))
      if (isIdList(emailIds)) threads.set(String(id), [...new Set(emailIds)])
    const messages = objectsIn<ThreadMember>(await members, 'Invalid conversation messages.')
    return { threads, members: messages.map((member) => withNormalizedKeywords(this.connection, member)) }
  }

  /** Returns a page of the messages in a conversation, newest first. */
  async conversation(id: string, position = 0, state?: string | null): Promise<ConversationPage> {
    if (!isId(id) || !isWholeNumber(position, 0, MAX_LIST_LENGTH))
      throw new Failure(400, 'INVALID_THREAD', 'Invalid conversation.')
    const threadRequest = this.call('Thread/get', { ids: [id] })
    // Most conversations fit on one page, which is read in the same request.
    const firstIds = resultReference(threadRequest, '/list/*/emailIds', CONVERSATION_PAGE_SIZE)
    const firstEmails = position === 0 ? this.call('Email/get', { ids: firstIds, ...this.#rowRequest }) : undefined
    const response = await threadRequest
    const thread = objectIn(response, id)
    if (!thread) throw new Failure(404, 'THREAD_GONE', 'This conversation is no longer available.')
    if (!isIdList(thread.emailIds)) throw invalidResponse('Invalid conversation data.')

    // Servers return the oldest message first.
    const ids = [...new Set(thread.emailIds)].reverse()
    const start = position === 0 ? 0 : await findPageStart(ids, position, state ?? '')
    const pageIds = ids.slice(start, start + Math.min(this.connection.session.batchSize, CONVERSATION_PAGE_SIZE))
    const isOnlyPage = pageIds.length === ids.length
    const emails = (isOnlyPage && firstEmails) || this.call('Email/get', { ids: pageIds, ...this.#rowRequest })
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

  /**
   * Returns undefined if the message no longer exists. If only one part is needed, pass its `partId`: restoring the
   * names of the others could take a download of the whole message.
   */
  async email(id: string, args: EmailArguments, partId?: string): Promise<JsonObject | undefined> {
    const stored = objectIn(await this.emailResponse(id, args), id)
    const [email] = stored ? await restoreHeaders(this.call, [stored]) : []
    const readHeaders = async () => objectIn(await this.emailResponse(id, NAME_HEADERS), id)
    const readParts = (partIds: string[]) => this.#originalParts(id, email?.bodyStructure, partIds)
    return email && restoreFileNames(email, { partId, readHeaders, readParts })
  }

  /** Returns the whole response, so that other calls can refer to it. */
  emailResponse(id: string, { properties, ...args }: EmailArguments): Promise<JsonObject> {
    if (!this.connection.isStalwart) return this.call('Email/get', { ...args, ids: [id], properties })
    // Stalwart crashes for all users if it returns the structure of a message with thousands of nested parts. Its other
    // lists contain all parts too.
    const safeArgs = { ...args, ids: [id], properties: properties.filter((name) => name !== 'bodyStructure') }
    if (!properties.includes('attachments') || isKnownSafe(this, id)) return this.call('Email/get', safeArgs)
    return awaitLater(checkPartCount(this, id).then(() => this.call('Email/get', safeArgs)))
  }

  /** Returns a message for the reader. */
  async message(id: string, preview = 'standard'): Promise<StoredMessage> {
    const maxBodyValueBytes = MAX_BODY_BYTES.get(preview)
    if (maxBodyValueBytes === undefined)
      throw new Failure(400, 'INVALID_PREVIEW', 'Choose an available message preview.')
    if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid message.')
    const email = await this.email(id, {
      properties: MESSAGE_PROPERTIES,
      fetchTextBodyValues: true,
      fetchHTMLBodyValues: true,
      maxBodyValueBytes,
    })
    if (!email) throw new Failure(404, 'MESSAGE_GONE', 'This message is no longer available.')
    const stored = withNormalizedKeywords(this.connection, email as unknown as StoredMessage)
    // If the message is too large for this, show it without these texts.
    const readParts = (partIds: string[]) => this.#originalParts(id, stored.bodyStructure, partIds)
    const complete = await addMissingText(stored, maxBodyValueBytes, readParts).catch(() => stored)
    const readText = (blobId: string, limit: number) =>
      this.#download({ blobId, name: 'text', type: 'text/plain' }, { limit })
    // The bridge has decoded them correctly.
    const message =
      this.connection.server.kind === 'imap'
        ? complete
        : await decodeUndeclaredTexts(complete, maxBodyValueBytes, (blobId) => readText(blobId, ATTACHMENT_LIMIT))
    const readHeaders = async () => objectIn(await this.emailResponse(id, NAME_HEADERS), id)
    return joinFlowedLines(await addUnlistedText(message, maxBodyValueBytes, readText), readHeaders)
  }

  /** Returns an image from the body of the message. Other attachments are rejected. */
  async inlineImage(id: string, partId: string): Promise<InlineImage> {
    downloadTemplate(this.connection.session)
    if (!isId(id) || !isPartId(partId)) throw new Failure(400, 'INVALID_ID', 'Invalid embedded image.')
    // Without `email`, which could download the whole message for each image to restore the names of files.
    const email = objectIn(
      await this.emailResponse(id, { properties: ['id', 'attachments', 'textBody', 'htmlBody'] }),
      id,
    )
    const image = email && embeddedImage(email, partId)
    if (!image)
      throw new Failure(404, 'IMAGE_UNAVAILABLE', 'This embedded image is unavailable or exceeds the preview limit.')
    const { blobId, name } = image
    const blob = { blobId, name, type: 'application/octet-stream' }
    const bytes = await this.#download(blob, { limit: INLINE_IMAGE_LIMIT })
    const type = rasterTypeOf(bytes)
    if (!type) throw new Failure(502, 'INVALID_IMAGE', 'The embedded image did not match its declared format.')
    return { cid: image.cid, dataUrl: `data:${type};base64,${bytes.toString('base64')}` }
  }

  /** Returns the source of the message. */
  async originalMessage(id: string, limit = ATTACHMENT_LIMIT): Promise<WholeFile> {
    downloadTemplate(this.connection.session)
    if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid message.')
    const email = await this.email(id, { properties: MESSAGE_FILE_PROPERTIES })
    const errors: FileErrors = {
      gone: ['MESSAGE_UNAVAILABLE', 'This message is no longer available.'],
      tooLarge: ['MESSAGE_TOO_LARGE', 'Original-message downloads currently support messages up to 25 MiB.'],
      incomplete: ['INCOMPLETE_MESSAGE', 'The original message download was incomplete. Try again.'],
    }
    return this.#wholeFile(email && messageFile(email), errors, limit)
  }

  async attachment(id: string, partId: string): Promise<WholeFile> {
    downloadTemplate(this.connection.session)
    if (!isId(id) || !isPartId(partId)) throw new Failure(400, 'INVALID_ID', 'Invalid attachment.')
    const email = await this.email(id, { properties: PART_FILE_PROPERTIES }, partId)
    const file = email && partFile(email, partId)
    try {
      return await this.#wholeFile(file, {
        gone: ['ATTACHMENT_UNAVAILABLE', 'This attachment is no longer available.'],
        tooLarge: ['ATTACHMENT_TOO_LARGE', 'This preview supports downloads up to 25 MiB.'],
        incomplete: ['INCOMPLETE_ATTACHMENT', 'The attachment download was incomplete. Try again.'],
      })
    } catch (error) {
      if (!file || !(error instanceof Failure && error.upstreamStatus === 404)) throw error
      const part = (await this.#originalParts(id, email.bodyStructure, [partId])).get(partId)
      if (!part) throw error
      return { name: file.name, bytes: Buffer.from(part.bytes) }
    }
  }

  /** Returns the contents of many attachments, as far as they can be read from the source of the message. */
  async attachments(id: string, partIds: string[]): Promise<Map<string, OriginalPart>> {
    return this.#originalParts(id, undefined, partIds, MAX_SOURCE_SIZE).catch(() => new Map())
  }

  async #originalParts(
    id: string,
    structure: unknown,
    partIds: string[],
    limit?: number,
  ): Promise<Map<string, OriginalPart>> {
    const { bytes: source } = await this.originalMessage(id, limit)
    if (structure || mayHaveTooManyParts(source)) return originalParts(source, structure, partIds)
    const email = objectIn(await this.call('Email/get', { ids: [id], properties: ['id', 'bodyStructure'] }), id)
    return originalParts(source, email?.bodyStructure, partIds)
  }

  async #wholeFile(file: StoredFile | undefined, errors: FileErrors, limit = ATTACHMENT_LIMIT): Promise<WholeFile> {
    if (!file) throw new Failure(404, ...errors.gone)
    const { blobId, name, size } = file
    if (!isWholeNumber(size, 0, limit)) throw new Failure(413, ...errors.tooLarge)
    const bytes = await this.#download(
      { blobId, name, type: 'application/octet-stream' },
      { limit, timeout: transferTimeout(size, REQUEST_TIMEOUT_MS) },
    )
    if (bytes.length === size) return { name, bytes }
    const exactSize = file.isSizeApproximate ? (await this.blobInfo(blobId))?.size : size
    if (exactSize !== undefined && bytes.length !== exactSize) throw new Failure(502, ...errors.incomplete)
    return { name, bytes }
  }

  /** Returns the exact size and the hash of a blob, if the mail server supports that. */
  async blobInfo(blobId: string): Promise<BlobInfo | undefined> {
    if (!this.supports(BLOB)) return undefined
    const [blob = {}] = await getBlobObjects(this.call, [blobId], ['size', 'digest:sha-256'])
    const { size, 'digest:sha-256': digest } = blob
    return isWholeNumber(size) && isNonEmptyString(digest)
      ? { size, sha256: Buffer.from(digest, 'base64').toString('hex') }
      : undefined
  }

  #download(blob: Omit<BlobAddress, 'accountId'>, limits: RequestLimits): Promise<Buffer> {
    return downloadBlob(this.connection, { ...blob, accountId: this.account.id }, limits)
  }

  /** Whether both the mail server and this account support a capability. */
  supports(capability: string): boolean {
    return this.connection.session.capabilities.includes(capability) && this.account.capabilities.includes(capability)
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

function readRules({ accountCapabilities }: JmapDiscovery, accountId: string): ReadRules {
  const folders = accountCapabilities[accountId]?.[MAIL_SHARE] ? [MAIL, MAIL_SHARE] : [MAIL]
  return {
    methods: {
      'Email/changes': [MAIL],
      'Thread/get': [MAIL],
      'Mailbox/query': folders,
      'Mailbox/get': folders,
      'Email/query': [MAIL],
      'Email/get': [MAIL],
      'Email/parse': [MAIL],
      'Identity/get': [MAIL, SUBMISSION],
      'Quota/get': [MAIL, QUOTA],
      'Blob/get': [BLOB],
    },
    ...readFailures,
  }
}
