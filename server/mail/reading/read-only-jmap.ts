import type { MailAccount } from '../../../shared/accounts/session.ts'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { INLINE_IMAGE_LIMIT, rasterSignature } from '../../../shared/lib/image-bytes.ts'
import { type JsonObject, isNonEmptyString, isWholeNumber } from '../../../shared/lib/json.ts'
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
import { idsIn, objectIn, objectsIn, orderByIds, invalidResponse, isIdList } from '../../jmap/responses.ts'
import { getBlobObjects } from '../../jmap/blob-batches.ts'
import { BLOB, MAIL, MAIL_SHARE, QUOTA, SUBMISSION } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { isId } from '../../jmap/ids.ts'
import { resultReference, awaitLater } from '../../jmap/batched-reads.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import {
  pageCursor,
  nextPosition,
  type PageStart,
  readFromCursor,
  refreshRequired,
  checkListState,
  readWholeList,
} from '../../jmap/paged-read.ts'
import { type RequestLimits, REQUEST_TIMEOUT_MS, THREAD_MEMBER_LIMIT } from '../../jmap/protocol.ts'
import { type ReadRules, type ReadCall, readCall } from '../../jmap/read-call.ts'
import { type BlobAddress, downloadTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { embeddedImage } from './embedded-image.ts'
import { spellingsOf, withPlainKeywords } from './keywords.ts'
import { countParts, isCounted, ROW_FACTS, withFiles } from './many-parts.ts'
import { LONGEST_LIST, LONGEST_PAGE, type MessageListOptions, messageQuery } from './message-query.ts'
import {
  MESSAGE_PROPERTIES,
  messageSummary,
  type StoredMessage,
  SUMMARY_PROPERTIES,
  SUMMARY_REQUEST,
} from './message-record.ts'
import { hasEndlessParts, type OriginalPart, originalParts, withLostText } from './original-parts.ts'
import { quotaItems } from './quota-items.ts'
import { readFailures } from './read-words.ts'
import {
  MESSAGE_FILE_PROPERTIES,
  messageFile,
  PART_FILE_PROPERTIES,
  partFile,
  type StoredFile,
} from './stored-files.ts'
import { isTooLarge, readSummaries } from './summaries.ts'
import { type Conversations, MEMBER_PROPERTIES, withThreads } from './thread-summaries.ts'
import { withUnlistedText } from './unlisted-text.ts'
import { IDENTITY_PROPERTIES, writingOptions } from './writing-options.ts'

const MOST_FOLDERS = 10_000
const FOLDER_PAGE = 500
const CONVERSATION_PAGE = 25
/** Begins the state of a list that had to be asked for without what lies in the excluded folder. */
const APART = 'apart '
const FOLDER_PROPERTIES = ['id', 'name', 'parentId', 'role', 'sortOrder', 'totalEmails', 'unreadEmails', 'myRights']
/** Most bytes of each body text. */
const PREVIEW_BYTES = new Map([
  ['standard', 524_288],
  ['expanded', 2_097_152],
])

export interface WholeFile {
  name: string
  bytes: Buffer
}

interface FileFacts {
  size: number
  /** In hexadecimal. */
  sha256: string
}

interface EmailArguments extends JsonObject {
  properties: string[]
}

/** Code and message for what can be wrong with a file. */
type FileWords = Record<'gone' | 'tooLarge' | 'incomplete', [code: string, message: string]>

/** What is posted for the contents of conversations, unchecked. */
type Asked = { [Field in 'rows' | 'mailboxId' | 'excludeMailboxId']?: unknown }

const areRows = listOf(record<ConversationRow>({ id: isId, threadId: isId }), LONGEST_PAGE)
const isExcluded = optional(isId)

/** Reads the mail of one account. The services that also write hold one. */
export class ReadOnlyJmap {
  readonly connection: JmapConnection
  readonly account: MailAccount
  /** One method call that changes nothing. */
  readonly call: ReadCall

  /** Refuses an id that is none of the connection's mail accounts. */
  constructor(connection: JmapConnection, accountId: unknown) {
    const account = connection.session.accounts.find(({ id }) => id === accountId)
    if (!account) throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
    this.connection = connection
    this.account = account
    this.call = readCall(connection, account.id, readRules(connection.session, account.id))
  }

  /** How full the account is. */
  async quota(): Promise<{ items: QuotaItem[] }> {
    if (!this.offers(QUOTA)) return { items: [] }
    const answer = await this.call('Quota/get', { ids: null })
    return { items: quotaItems(objectsIn(answer, 'Invalid quota data.')) }
  }

  async writingOptions(): Promise<WritingOptions> {
    const submission = this.offers(SUBMISSION)
    const senders = submission ? this.#identities() : []
    const [identities, { items: mailboxes }] = await Promise.all([senders, this.mailboxes()])
    const { server, session } = this.connection
    const { id: accountId, readOnly } = this.account
    return writingOptions({ server, session, accountId, readOnly, submission, identities, mailboxes })
  }

  /** Shared mail may offer to send and still hide its senders: then there are none. */
  async #identities(): Promise<JsonObject[] | undefined> {
    try {
      const answer = await this.call('Identity/get', { properties: IDENTITY_PROPERTIES })
      return objectsIn(answer, 'Invalid sender identity data.')
    } catch (error) {
      if (error instanceof Failure && error.code === 'PERMISSION_DENIED') return undefined
      throw error
    }
  }

  async mailboxes(): Promise<{ items: Mailbox[] }> {
    const { items } = await this.folders()
    return { items }
  }

  /** The folder list together with the one state that it belongs to, if it has not changed meanwhile. */
  async folders(): Promise<{ items: Mailbox[]; state?: string }> {
    const readPage = async (position: number) => {
      const query = this.call('Mailbox/query', {
        position,
        limit: FOLDER_PAGE,
        calculateTotal: true,
        sort: [
          { property: 'sortOrder', isAscending: true },
          { property: 'name', isAscending: true },
        ],
      })
      const folders = this.call('Mailbox/get', { ids: resultReference(query, '/ids'), properties: FOLDER_PROPERTIES })
      const answer = await query
      return {
        ids: idsIn(answer, 'Invalid mailbox list.'),
        state: answer.queryState,
        total: answer.total,
        folders: await folders,
      }
    }
    const pages = await readWholeList(readPage, {
      maxLength: MOST_FOLDERS,
      changed: () => refreshRequired('Folders changed while loading. Refresh this view.'),
      tooLong: () => new Failure(502, 'MAILBOX_LIMIT', 'This account exceeds the current 10,000-folder limit.'),
    })
    const items = pages.flatMap(({ folders }) => objectsIn<Mailbox>(folders, 'Invalid mailbox data.'))
    const [state, ...others] = new Set(pages.map(({ folders }) => folders.state))
    return { items, ...(typeof state === 'string' && others.length === 0 && { state }) }
  }

  /**
   * One page of a folder or of a search: one request, with what each row's conversation holds.
   * Leaving out what lies in another folder as well takes mail servers longer than all the rest, and hardly ever leaves
   * out anything: only then is it asked for, for this page and those after it.
   */
  async messages(options: MessageListOptions = {}): Promise<MessagePage> {
    const { mailboxId, excludeMailboxId, query = '', search } = options
    const exact = messageQuery(options, (keyword) => spellingsOf(this.connection, keyword))
    if (!mailboxId || !excludeMailboxId || query.trim() || search) return this.#messagePage(options, exact)

    let state = options.queryState
    if (!state?.startsWith(APART)) {
      const page = await this.#messagePage(options, messageQuery({ ...options, excludeMailboxId: undefined }))
      if (!page.items.some(({ mailboxIds }) => mailboxIds?.[excludeMailboxId])) return page
      // It was compared just now, and can be another one for each query.
      state = undefined
    }
    const page = await this.#messagePage({ ...options, queryState: state?.slice(APART.length) }, exact)
    return { ...page, queryState: APART + page.queryState }
  }

  async #messagePage(
    { position = 0, limit, reverse = false, mailboxId, excludeMailboxId, rowsFirst, ...options }: MessageListOptions,
    { filter, grouped }: ReturnType<typeof messageQuery>,
  ): Promise<MessagePage> {
    const { server, session } = this.connection
    // From an IMAP server each row is read by itself.
    const isLonger = limit !== undefined && server.kind !== 'imap'
    const most = isLonger ? Math.min(limit, maxObjectsPerCall(this.connection)) : session.batchSize
    const query = this.call('Email/query', {
      filter,
      position,
      limit: most,
      sort: [{ property: 'receivedAt', isAscending: reverse }],
      calculateTotal: true,
      collapseThreads: grouped,
    })
    const emails = this.call('Email/get', { ids: resultReference(query, '/ids', most), ...this.#rowRequest })
    // An IMAP server has read them with the rows.
    const isWhole = grouped && !(rowsFirst && server.kind !== 'imap')
    const found = isWhole ? awaitLater(this.#conversations(resultReference(emails, '/list/*/threadId'))) : undefined

    const answer = await query
    const { queryState } = answer
    // A page is never more than was asked for.
    const ids = idsIn(answer, 'Invalid message list.').slice(0, most)
    if (typeof queryState !== 'string') throw invalidResponse('Invalid message list.')
    checkListState({ position, state: options.queryState }, queryState, 'Mail changed while loading. Refresh this view.')

    const items = orderByIds(ids, await this.#summaries(ids, emails))
    const total = isWholeNumber(answer.total) ? answer.total : null
    const conversations = found?.catch((error) => {
      if (!isTooLarge(error)) throw error
      return this.#conversations([...new Set(items.map(({ threadId }) => threadId))])
    })
    return {
      items: conversations && mailboxId ? withThreads(items, await conversations, mailboxId, excludeMailboxId) : items,
      ...(grouped && { grouped }),
      queryState,
      total,
      nextPosition: nextPosition(position, ids.length, total),
    }
  }

  async #summaries(ids: string[], reading: Promise<JsonObject>): Promise<MessageSummary[]> {
    const { isStalwart } = this.connection
    const properties = isStalwart ? [...SUMMARY_PROPERTIES, ...ROW_FACTS] : SUMMARY_PROPERTIES
    const rows = await readSummaries(this.call, ids, properties, reading)
    const found = isStalwart ? await withFiles(this, rows) : rows
    return (found as unknown as MessageSummary[]).map((row) => messageSummary(withPlainKeywords(this.connection, row)))
  }

  /** The bridge to an IMAP server tells files from pictures in the text. */
  get #rowRequest(): JsonObject {
    const { server, isStalwart } = this.connection
    if (isStalwart) return { properties: [...SUMMARY_PROPERTIES, ...ROW_FACTS] }
    return server.kind === 'imap' ? { properties: SUMMARY_PROPERTIES } : SUMMARY_REQUEST
  }

  /** What the conversations hold whose rows came alone: some mail servers take longer for that than for the rows. */
  async conversations({ rows, mailboxId, excludeMailboxId }: Asked): Promise<{ items: ConversationContents[] }> {
    if (!areRows(rows) || !isId(mailboxId) || !isExcluded(excludeMailboxId))
      throw new Failure(400, 'INVALID_THREAD', 'Invalid conversation.')
    const found = await this.#conversations([...new Set(rows.map(({ threadId }) => threadId))])
    return { items: withThreads(rows, found, mailboxId, excludeMailboxId) }
  }

  /** Conversations by their ids, with what rows need to know of their other messages. */
  async #conversations(ids: unknown): Promise<Conversations> {
    const found = this.call('Thread/get', { ids })
    const members = this.call('Email/get', {
      ids: resultReference(found, '/list/*/emailIds', THREAD_MEMBER_LIMIT),
      properties: MEMBER_PROPERTIES,
    })
    const threads = new Map<string, string[]>()
    for (const { id, emailIds } of objectsIn(await found, 'Invalid conversation data.'))
      if (isIdList(emailIds)) threads.set(String(id), [...new Set(emailIds)])
    const others = objectsIn<ThreadMember>(await members, 'Invalid conversation messages.')
    return { threads, members: others.map((member) => withPlainKeywords(this.connection, member)) }
  }

  /** One page of the messages of a conversation, newest first. */
  async conversation(id: string, position = 0, state?: string | null): Promise<ConversationPage> {
    if (!isId(id) || !isWholeNumber(position, 0, LONGEST_LIST))
      throw new Failure(400, 'INVALID_THREAD', 'Invalid conversation.')
    const found = this.call('Thread/get', { ids: [id] })
    // Most conversations fit on a page, and come in the same request.
    const all = resultReference(found, '/list/*/emailIds', CONVERSATION_PAGE)
    const early = position === 0 ? this.call('Email/get', { ids: all, ...this.#rowRequest }) : undefined
    const answer = await found
    const thread = objectIn(answer, id)
    if (!thread) throw new Failure(404, 'THREAD_GONE', 'This conversation is no longer available.')
    if (!isIdList(thread.emailIds)) throw invalidResponse('Invalid conversation data.')

    // Servers list a conversation oldest first.
    const ids = [...new Set(thread.emailIds)].reverse()
    const start = position === 0 ? 0 : await placeAfter(ids, position, state ?? '')
    const page = ids.slice(start, start + Math.min(this.connection.session.batchSize, CONVERSATION_PAGE))
    const isWhole = page.length === ids.length
    const emails = (isWhole && early) || this.call('Email/get', { ids: page, ...this.#rowRequest })
    const list = await this.#summaries(page, emails)
    if (list.some((message) => message.threadId !== id || !page.includes(message.id)))
      throw invalidResponse('Invalid conversation messages.')
    return {
      items: orderByIds(page, list),
      total: ids.length,
      state: pageCursor(page, start),
      nextPosition: nextPosition(start, page.length, ids.length),
    }
  }

  /** Reads one message; nothing when it is gone. */
  async email(id: string, args: EmailArguments): Promise<JsonObject | undefined> {
    return objectIn(await this.emailAnswer(id, args), id)
  }

  /** The whole answer, for calls that take ids from it. */
  emailAnswer(id: string, { properties, ...args }: EmailArguments): Promise<JsonObject> {
    if (!this.connection.isStalwart) return this.call('Email/get', { ...args, ids: [id], properties })
    // Stalwart breaks down, for everybody on it, over ten thousand parts in each other. It lists all parts elsewhere.
    const safe = { ...args, ids: [id], properties: properties.filter((name) => name !== 'bodyStructure') }
    if (!properties.includes('attachments') || isCounted(this, id)) return this.call('Email/get', safe)
    return awaitLater(countParts(this, id).then(() => this.call('Email/get', safe)))
  }

  /** The whole message for the reader. */
  async message(id: string, preview = 'standard'): Promise<StoredMessage> {
    const maxBodyValueBytes = PREVIEW_BYTES.get(preview)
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
    const stored = withPlainKeywords(this.connection, email as unknown as StoredMessage)
    // A message that is too large for that is shown as it came.
    const readParts = (partIds: string[]) => this.#originalParts(id, stored.bodyStructure, partIds)
    const message = await withLostText(stored, maxBodyValueBytes, readParts).catch(() => stored)
    return withUnlistedText(message, maxBodyValueBytes, (blobId, limit) =>
      this.#download({ blobId, name: 'text', type: 'text/plain' }, { limit }),
    )
  }

  /** An image that the message shows inside its body; other attachments are not served here. */
  async inlineImage(id: string, partId: string): Promise<InlineImage> {
    downloadTemplate(this.connection.session)
    if (!isId(id) || !isPartId(partId)) throw new Failure(400, 'INVALID_ID', 'Invalid embedded image.')
    const email = await this.email(id, { properties: ['id', 'attachments', 'textBody', 'htmlBody'] })
    const image = email && embeddedImage(email, partId)
    if (!image)
      throw new Failure(404, 'IMAGE_UNAVAILABLE', 'This embedded image is unavailable or exceeds the preview limit.')
    const { blobId, type, name } = image
    const bytes = await this.#download({ blobId, type, name }, { limit: INLINE_IMAGE_LIMIT })
    if (!rasterSignature(type, bytes))
      throw new Failure(502, 'INVALID_IMAGE', 'The embedded image did not match its declared format.')
    return { cid: image.cid, dataUrl: `data:${type};base64,${bytes.toString('base64')}` }
  }

  /** The message as it came over the wire. */
  async originalMessage(id: string): Promise<WholeFile> {
    downloadTemplate(this.connection.session)
    if (!isId(id)) throw new Failure(400, 'INVALID_ID', 'Invalid message.')
    const email = await this.email(id, { properties: MESSAGE_FILE_PROPERTIES })
    return this.#wholeFile(email && messageFile(email), {
      gone: ['MESSAGE_UNAVAILABLE', 'This message is no longer available.'],
      tooLarge: ['MESSAGE_TOO_LARGE', 'Original-message downloads currently support messages up to 25 MiB.'],
      incomplete: ['INCOMPLETE_MESSAGE', 'The original message download was incomplete. Try again.'],
    })
  }

  async attachment(id: string, partId: string): Promise<WholeFile> {
    downloadTemplate(this.connection.session)
    if (!isId(id) || !isPartId(partId)) throw new Failure(400, 'INVALID_ID', 'Invalid attachment.')
    const email = await this.email(id, { properties: PART_FILE_PROPERTIES })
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

  async #originalParts(id: string, structure: unknown, partIds: string[]): Promise<Map<string, OriginalPart>> {
    const { bytes: source } = await this.originalMessage(id)
    if (structure || hasEndlessParts(source)) return originalParts(source, structure, partIds)
    const email = objectIn(await this.call('Email/get', { ids: [id], properties: ['id', 'bodyStructure'] }), id)
    return originalParts(source, email?.bodyStructure, partIds)
  }

  async #wholeFile(file: StoredFile | undefined, words: FileWords): Promise<WholeFile> {
    if (!file) throw new Failure(404, ...words.gone)
    const { blobId, name, size } = file
    if (!isWholeNumber(size, 0, ATTACHMENT_LIMIT)) throw new Failure(413, ...words.tooLarge)
    const bytes = await this.#download(
      { blobId, name, type: 'application/octet-stream' },
      { limit: ATTACHMENT_LIMIT, timeout: transferTimeout(size, REQUEST_TIMEOUT_MS) },
    )
    if (bytes.length === size) return { name, bytes }
    const trueSize = file.isSizeRough ? (await this.fileFacts(blobId))?.size : size
    if (trueSize !== undefined && bytes.length !== trueSize) throw new Failure(502, ...words.incomplete)
    return { name, bytes }
  }

  /** What the mail server knows of a file's bytes, where it tells that. */
  async fileFacts(blobId: string): Promise<FileFacts | undefined> {
    if (!this.offers(BLOB)) return undefined
    const [facts = {}] = await getBlobObjects(this.call, [blobId], ['size', 'digest:sha-256'])
    const { size, 'digest:sha-256': digest } = facts
    return isWholeNumber(size) && isNonEmptyString(digest) ? { size, sha256: Buffer.from(digest, 'base64').toString('hex') } : undefined
  }

  #download(blob: Omit<BlobAddress, 'accountId'>, limits: RequestLimits): Promise<Buffer> {
    return downloadBlob(this.connection, { ...blob, accountId: this.account.id }, limits)
  }

  /** Whether both the mail server and this account of it offer something. */
  offers(capability: string): boolean {
    return this.connection.session.capabilities.includes(capability) && this.account.capabilities.includes(capability)
  }
}

/** Where a list of ids goes on after the page that ended so: answers may have come before it. */
function placeAfter(ids: string[], position: number, end: string): Promise<number> {
  const changed = () => refreshRequired('This conversation changed. Reload it to see the latest messages.')
  const read = async (place: PageStart) => {
    if (!('anchor' in place)) return place.position
    const at = ids.indexOf(place.anchor)
    if (at < 0) throw changed()
    return at + place.anchorOffset
  }
  return readFromCursor(position, end, read, changed)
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
