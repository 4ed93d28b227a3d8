import type { MailAccount } from '../../../shared/accounts/session.ts'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { INLINE_IMAGE_LIMIT, rasterTypeOf } from '../../../shared/lib/image-bytes.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { transferTimeout } from '../../../shared/lib/transfer-time.ts'
import type {
  ConversationContents,
  ConversationPage,
  InlineImage,
  Mailbox,
  MessagePage,
  QuotaItem,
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
import { readWholeList, refreshRequired } from '../../jmap/paged-read.ts'
import { REQUEST_TIMEOUT_MS, type RequestLimits } from '../../jmap/protocol.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { idsIn, objectIn, objectsIn } from '../../jmap/responses.ts'
import { type BlobAddress, downloadTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { embeddedImage } from './embedded-image.ts'
import { joinFlowedLines } from './flowed-text.ts'
import { withNormalizedKeywords } from './keywords.ts'
import { type ConversationsRequest, MessageLists } from './message-lists.ts'
import type { MessageListOptions } from './message-query.ts'
import { MESSAGE_PROPERTIES, type StoredMessage } from './message-record.ts'
import { addMissingText, mayHaveTooManyParts, type OriginalPart, originalParts } from './original-parts.ts'
import { checkPartCount, isKnownSafe } from './part-count.ts'
import { quotaItems } from './quota-items.ts'
import { readFailures } from './read-failures.ts'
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
    return writingOptions({ server, session, account: this.account, supportsSubmission, identities, mailboxes })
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

  /** Returns a page of a folder or search, with the conversations of its messages. */
  messages(options?: MessageListOptions): Promise<MessagePage> {
    return new MessageLists(this).messages(options)
  }

  /** Returns the conversations for rows that were loaded without them. */
  conversations(request: ConversationsRequest): Promise<{ items: ConversationContents[] }> {
    return new MessageLists(this).conversations(request)
  }

  /** Returns a page of the messages in a conversation, newest first. */
  conversation(id: string, position?: number, state?: string | null): Promise<ConversationPage> {
    return new MessageLists(this).conversation(id, position, state)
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
