import { createHash } from 'node:crypto'
import type { MailAccount } from '../../../shared/accounts/session.ts'
import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import { getBlobProperty, getSmallBlobs } from '../../jmap/blob-batches.ts'
import type { BlobDownload } from '../../jmap/blob-streams.ts'
import { openBlob } from '../../jmap/blobs.ts'
import { BLOB, MAIL } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { isId } from '../../jmap/ids.ts'
import { type PageStart, pageCursor, readFromCursor } from '../../jmap/paged-read.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { isIdList, orderByIds } from '../../jmap/responses.ts'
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

/** A message as it came over the wire. Its bytes never change without its blob id. */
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
  /** What the page before ended with. */
  after?: string
  limit: number
}

export interface MessagePage {
  ids: string[]
  total: number
  isLast: boolean
  /** What the next page has to quote. */
  end: string
  /** In the order of the list, without those that are gone. */
  emails: JsonObject[]
  /** The earliest at which any of it was read. */
  state: string
}

/** Reads whole messages of one account, many at once where the mail server can. */
export class TransferMail {
  readonly connection: JmapConnection
  readonly account: MailAccount
  readonly call: ReadCall
  /** The mail server hands out small files, and the checksums of all, within its answers. */
  readonly #tellsBlobs: boolean

  /** Refuses an id that is none of the connection's mail accounts. */
  constructor(connection: JmapConnection, accountId: unknown) {
    const { accounts, capabilities } = connection.session
    const account = accounts.find(({ id }) => id === accountId)
    if (!account) throw new Failure(400, 'INVALID_ACCOUNT', 'Choose an available account.')
    this.connection = connection
    this.account = account
    this.call = readCall(connection, account.id, READ_RULES)
    this.#tellsBlobs = capabilities.includes(BLOB) && account.capabilities.includes(BLOB)
  }

  /** Whose history of imports it is: all sign-ins of its user share that. */
  get scope(): Scope {
    const { server, session } = this.connection
    return [server.sessionUrl, session.username, this.account.id]
  }

  /** Changes with every message that comes, goes or is changed. */
  async state(): Promise<unknown> {
    return (await this.call('Email/get', { ids: [], properties: ['id'] })).state
  }

  /**
   * A page of a list with the messages themselves, read in one request. A later one goes on after what the page before
   * ended with, wherever that stands by now; counted from the top only where nothing of it is left.
   */
  async page({ position, after = '', ...query }: PageQuery, properties: string[], invalid: () => Failure) {
    const read = (place: PageStart) => this.#page({ ...query, ...place }, properties, invalid)
    const gone = new Failure(409, 'MAIL_CHANGED', 'Mail changed while loading. Refresh this view.')
    const reading = after === '' ? read({ position }) : readFromCursor(position, after, read, () => gone)
    const page = await reading.catch((error: unknown) => {
      if (error !== gone) throw error
      return read({ position })
    })
    return { ...page, end: pageCursor(page.ids, position) }
  }

  async #page(
    query: { limit: number } & JsonObject & PageStart,
    properties: string[],
    invalid: () => Failure,
  ): Promise<Omit<MessagePage, 'end'>> {
    const before = this.state()
    const list = this.call('Email/query', { collapseThreads: false, calculateTotal: true, ...query })
    const messages = awaitLater(this.call('Email/get', { ids: resultReference(list, '/ids'), properties }))
    const [state, { ids, total, position }] = await Promise.all([before, list])
    if (!isIdList(ids) || ids.length > query.limit || !isNonEmptyString(state)) throw invalid()
    // Past the end some servers answer for position 0.
    const isPlace = ids.length === 0 || (isWholeNumber(position) && ('anchor' in query || query.position === position))
    const end = ids.length === 0 ? 0 : Number(position) + ids.length
    if (!isPlace || !isWholeNumber(total, end)) throw invalid()
    const emails = orderByIds(ids, await readSummaries(this.call, ids, properties, messages))
    return { ids, total, isLast: ids.length === 0 || end >= total, emails, state }
  }

  async files(ids: string[]): Promise<MessageFile[]> {
    const emails = await readSummaries(this.call, ids, MESSAGE_FILE_PROPERTIES)
    return emails.map((email) => this.file(email))
  }

  /** The file of a message that was read with the properties of its file. */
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

  /** The SHA-256 of a message's bytes in hexadecimal, from the bytes themselves. */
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

  /** The checksums that the mail server works out itself, by blob id. */
  async toldChecksums(files: MessageFile[]): Promise<Map<string, string>> {
    const told = this.#tellsBlobs
      ? await getBlobProperty(this.call, files, 'digest:sha-256')
      : new Map<string, string>()
    return new Map([...told].map(([blobId, digest]) => [blobId, Buffer.from(digest, 'base64').toString('hex')]))
  }

  /** The bytes of small messages, by blob id; some may be missing. */
  async smallFiles(files: MessageFile[]): Promise<Map<string, Buffer>> {
    return this.#tellsBlobs ? getSmallBlobs(this.call, files) : new Map()
  }
}
