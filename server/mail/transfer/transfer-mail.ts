import { createHash } from 'node:crypto'
import type { MailAccount } from '../../../shared/accounts/session.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { getBlobProperty, getSmallBlobs } from '../../jmap/blob-batches.ts'
import { openBlob } from '../../jmap/blobs.ts'
import { BLOB, MAIL } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { type PageStart, pageCursor, readFromCursor } from '../../jmap/paged-read.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { isIdList, orderByIds } from '../../jmap/responses.ts'
import type { BlobDownload } from '../../jmap/stream-download.ts'
import { downloadTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import type { Scope } from '../../vault/scope-files.ts'
import { readFailures } from '../reading/read-failures.ts'
import { readSummaries } from '../reading/read-summaries.ts'
import { MESSAGE_FILE_PROPERTIES, messageFile } from '../reading/stored-files.ts'

const READ_RULES: ReadRules = {
  methods: {
    'Mailbox/get': [MAIL],
    'Email/query': [MAIL],
    'Email/get': [MAIL],
    'Email/changes': [MAIL],
    'Email/parse': [MAIL],
    'Blob/get': [BLOB],
  },
  ...readFailures,
  errors: {
    ...readFailures.errors,
    anchorNotFound: [409, 'MAIL_CHANGED', 'Mail changed while loading. Refresh this view.'],
  },
}

/** The source of a message. If its content changes, so does its blob id. */
export interface MessageFile {
  id: string
  blobId: string
  size: number
  name: string
}

interface PageQuery {
  filter?: JsonObject
  sort: JsonObject[]
  position: number
  /** The cursor of the previous page. */
  cursor?: string
  limit: number
}

export interface MessagePage {
  ids: string[]
  total: number
  isLast: boolean
  /** The cursor for the next page. */
  cursor: string
  /** In the order of the list, without those that were deleted meanwhile. */
  emails: JsonObject[]
  /** The state before the page was read. */
  state: string
}

/** Reads the sources of messages in an account, many in one request if the mail server supports that. */
export class TransferMail {
  readonly connection: JmapConnection
  readonly account: MailAccount
  readonly call: ReadCall
  /** Whether responses can contain small files, and the checksums of all files. */
  readonly #supportsBlobs: boolean

  /** Throws if the user has no mail account with this id. */
  constructor(connection: JmapConnection, accountId: unknown) {
    const { accounts, capabilities } = connection.session
    const account = accounts.find(({ id }) => id === accountId)
    if (!account) throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
    this.connection = connection
    this.account = account
    this.call = readCall(connection, account.id, READ_RULES)
    this.#supportsBlobs = capabilities.includes(BLOB) && account.capabilities.includes(BLOB)
  }

  /** Identifies the history of imports, which all sign-ins of a user share. */
  get scope(): Scope {
    const { server, session } = this.connection
    return [server.sessionUrl, session.username, this.account.id]
  }

  /** Returns a state that changes whenever a message is added, changed or removed. */
  async state(): Promise<unknown> {
    return (await this.call('Email/get', { ids: [], properties: ['id'] })).state
  }

  /**
   * Reads a page of a list and its messages in one request. It starts after the last message of the previous page,
   * wherever that is now. The position is only used if none of the previous page's last messages is left.
   */
  async page({ position, cursor = '', ...query }: PageQuery, properties: string[], invalid: () => Failure) {
    const readPage = (start: PageStart) => this.#page({ ...query, ...start }, properties, invalid)
    const pageGone = new Failure(409, 'MAIL_CHANGED', 'Mail changed while loading. Refresh this view.')
    const request = cursor === '' ? readPage({ position }) : readFromCursor(position, cursor, readPage, () => pageGone)
    const page = await request.catch((error: unknown) => {
      if (error !== pageGone) throw error
      return readPage({ position })
    })
    return { ...page, cursor: pageCursor(page.ids, position) }
  }

  async #page(
    query: { limit: number } & JsonObject & PageStart,
    properties: string[],
    invalid: () => Failure,
  ): Promise<Omit<MessagePage, 'cursor'>> {
    const stateRequest = this.state()
    const list = this.call('Email/query', { collapseThreads: false, calculateTotal: true, ...query })
    const messages = awaitLater(this.call('Email/get', { ids: resultReference(list, '/ids'), properties }))
    const [state, { ids, total, position }] = await Promise.all([stateRequest, list])
    if (!isIdList(ids) || ids.length > query.limit || !isNonEmptyString(state)) throw invalid()
    // After the end of the list, some servers return position 0.
    const isExpectedPosition =
      ids.length === 0 || (isWholeNumber(position) && ('anchor' in query || query.position === position))
    const end = ids.length === 0 ? 0 : Number(position) + ids.length
    if (!isExpectedPosition || !isWholeNumber(total, end)) throw invalid()
    const emails = orderByIds(ids, await readSummaries(this.call, ids, properties, messages))
    return { ids, total, isLast: ids.length === 0 || end >= total, emails, state }
  }

  async files(ids: string[]): Promise<MessageFile[]> {
    const emails = await readSummaries(this.call, ids, MESSAGE_FILE_PROPERTIES)
    return emails.map((email) => this.file(email))
  }

  /** Returns the file of a message that was read with the `MESSAGE_FILE_PROPERTIES`. */
  file(email: JsonObject | undefined): MessageFile {
    downloadTemplate(this.connection.session)
    const file = email && messageFile(email)
    if (!file || !isId(email.id))
      throw new Failure(404, 'DOWNLOAD_UNAVAILABLE', 'This message or attachment is no longer available.')
    const { blobId, size, name } = file
    if (!isWholeNumber(size))
      throw new Failure(502, 'INVALID_DOWNLOAD_SIZE', 'The server returned an invalid download size.')
    return { id: email.id, blobId, size, name }
  }

  open({ blobId, size, name }: MessageFile, signal?: AbortSignal): Promise<BlobDownload> {
    return openBlob(this.connection, { accountId: this.account.id, blobId, size, name }, { signal })
  }

  /** Downloads a message and returns its SHA-256 hash in hexadecimal. */
  async checksum(file: MessageFile, signal?: AbortSignal): Promise<string> {
    const hash = createHash('sha256')
    const download = await this.open(file, signal)
    try {
      for await (const chunk of download.stream) {
        signal?.throwIfAborted()
        hash.update(chunk)
      }
    } finally {
      download.cancel()
    }
    return hash.digest('hex')
  }

  /** Returns the checksums that the mail server can calculate, by blob id. */
  async serverChecksums(files: MessageFile[]): Promise<Map<string, string>> {
    const digests = this.#supportsBlobs
      ? await getBlobProperty(this.call, files, 'digest:sha-256')
      : new Map<string, string>()
    return new Map([...digests].map(([blobId, digest]) => [blobId, Buffer.from(digest, 'base64').toString('hex')]))
  }

  /** Returns the sources of small messages, by blob id. Some may be missing. */
  async smallFiles(files: MessageFile[]): Promise<Map<string, Buffer>> {
    return this.#supportsBlobs ? getSmallBlobs(this.call, files) : new Map()
  }
}
