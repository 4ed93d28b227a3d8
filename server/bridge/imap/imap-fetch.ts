import type { FetchMessageObject, ImapFlow } from 'imapflow'
import fetchMessages from 'imapflow/lib/commands/fetch.js'
import { countRange, packMessageRange } from 'imapflow/lib/tools.js'
import { mergeRows, toFetchedMessage } from './imapflow-records.ts'
import type { FetchedMessage, FetchRequest, Piece, Uids } from './mailbox-connection.ts'
import type { ResponseLimit } from './response-limit.ts'
import { type Group, recordRefusal, retryInSmallerGroups } from './retry-in-smaller-groups.ts'
import type { ImapFlowExecutor, SelectedFolder } from './selected-folder.ts'
import { MAX_LITERAL_SIZE } from './sign-in.ts'

/** What a server may send in addition to the requested data: the header of a message, and changed flags of others. */
const MAX_HEADER_BYTES = 8_388_608
const EXTRA_BYTES = 4 * MAX_HEADER_BYTES
const TYPICAL_HEADER_BYTES = 65_536
/** Yahoo's index of a message has these header fields. */
const INDEXED_FIELDS = ['date', 'subject', 'from', 'sender', 'reply-to', 'to', 'cc', 'bcc', 'in-reply-to', 'message-id']

/** Reads messages in a folder, also at servers that can't return some of them. */
export class ImapFetch {
  readonly #client: ImapFlow & ImapFlowExecutor
  readonly #folder: SelectedFolder
  readonly #responseLimit: ResponseLimit

  constructor(client: ImapFlow & ImapFlowExecutor, folder: SelectedFolder, responseLimit: ResponseLimit) {
    this.#client = client
    this.#folder = folder
    this.#responseLimit = responseLimit
  }

  async fetch(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const read = ({ uids, request }: Group) => this.#read(path, uids, request)
    return read({ uids, request }).catch((error) => retryInSmallerGroups({ uids, request }, error, read))
  }

  async #read(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const read = (uids: Uids) => () => this.fetchOnce(path, uids, request)
    // A server may answer two reads in the same folder in either order.
    const isOpen = this.#folder.isSelected(path) && this.#responseLimit.isIdle
    if (typeof uids === 'string' || !isOpen) return this.#folder.readFresh(path, read(uids))
    const rows = await this.#folder.readSelected(read(uids))
    if (rows.length >= uids.length) return rows
    // The server doesn't return messages that another connection has added until it has looked for them.
    const foundUids = new Set(rows.map(({ uid }) => uid))
    return [...rows, ...(await this.#folder.readFresh(path, read(uids.filter((uid) => !foundUids.has(uid)))))]
  }

  /** Reads messages with a single command, in a folder that is selected already. */
  async fetchOnce(path: string, uids: Uids, request: FetchRequest): Promise<FetchedMessage[]> {
    const { threadId, labels, parts, ...items } = request
    const range = typeof uids === 'string' ? uids : packMessageRange([...uids])
    const { capabilities } = this.#client
    const query = {
      ...items,
      uid: true,
      bodyParts: parts,
      ...(capabilities.has('X-GM-EXT-1') && { threadId, labels }),
      // Yahoo reads single header fields from its index, and returns nothing for those that are missing there.
      ...(capabilities.has('XYMHIGHESTMODSEQ') && !isIndexed(items.headers) && { headers: true }),
    }
    const isRequested = isAmong(uids)
    const rows = new Map<number, FetchedMessage>()
    const noteMessage = (message: FetchMessageObject, next: () => void) => {
      if (isRequested(message.uid)) {
        const earlier = rows.get(message.uid)
        const row = toFetchedMessage(message)
        rows.set(row.uid, earlier ? mergeRows(earlier, row) : row)
      }
      next()
    }
    const sizes = pieceSizes(request)
    const messageSize = sizes.reduce((sum, each) => sum + each, 0)
    const expected = {
      bytes: countRange(range) * (messageSize + TYPICAL_HEADER_BYTES),
      extraBytes: EXTRA_BYTES,
      maxLiteral: Math.min(MAX_LITERAL_SIZE, Math.max(0, ...sizes) + MAX_HEADER_BYTES),
      maxResponse: Math.min(2 * MAX_LITERAL_SIZE, messageSize + 2 * MAX_HEADER_BYTES),
    }
    const response = this.#responseLimit.enforce(expected, () =>
      fetchMessages(this.#folder.clientFor(path), range, query, { uid: true, onUntaggedFetch: noteMessage }),
    )
    await response.catch((error: unknown) => {
      recordRefusal(error, rows.values())
      throw error
    })
    return [...rows.values()]
  }
}

function isIndexed(headers: FetchRequest['headers']): boolean {
  return !Array.isArray(headers) || headers.every((name) => INDEXED_FIELDS.includes(name.toLowerCase()))
}

/** Returns the maximum size of each piece that is read of a message. */
function pieceSizes({ source = false, parts = [] }: FetchRequest): number[] {
  const pieces: Piece[] = typeof source === 'object' ? [...parts, source] : source ? [...parts, {}] : parts
  return pieces.map(({ maxLength = MAX_LITERAL_SIZE }) => maxLength)
}

/** Servers also send the flags of other messages that have changed. */
function isAmong(uids: Uids): (uid: number) => boolean {
  if (typeof uids !== 'string') {
    const requested = new Set(uids)
    return (uid) => requested.has(uid)
  }
  const [first, last] = uids.split(':')
  return (uid) => uid >= Number(first) && (last === '*' || uid <= Number(last))
}
