/*
 * Keeps folders and raw messages in memory and answers mailbox calls from them, so that tests need
 * no server. Calls that can be made to fail run inside #do, which records the name, uses up a
 * planned fault and turns exceptions into rejections. Reads and changes pick their messages
 * through #find or #select, where matches evaluates a search tree against each message. Headers,
 * parts and sizes are derived from the stored source on demand. One modseq counter serves all
 * folders, so a delivery or flag change gets a higher number than those before it.
 */
import { hasAttachment } from '../../mime/body-lists.ts'
import type { BodyStructure } from '../../mime/body-structure.ts'
import { last } from '../../mime/headers.ts'
import {
  endOfHeaders,
  findPart,
  messageHeaders,
  type ParsedNode,
  parseMessage,
  partBytes,
  partsOf,
} from '../../mime/parse.ts'
import { BridgeError, type FailureKind } from '../bridge-error.ts'
import type {
  Appended,
  FetchedMessage,
  FetchRequest,
  FlagChange,
  FolderList,
  FolderSelection,
  MailboxConnection,
  Moved,
  NewMessage,
  Piece,
  Uids,
} from './mailbox-connection.ts'
import type { SearchNode } from './search-node.ts'

/** The server's time zone, in hours from UTC. */
const TIME_ZONE_OFFSET = 9
/** For tests with conversations, the id is in this header field. */
const THREAD_HEADER = 'X-Thread'
/** For tests with labels, they are in this header field, separated by commas. */
const LABELS_HEADER = 'X-Labels'
/** The same limit as Dovecot's. */
const MAX_FLAG_LENGTH = 50

interface StoredMessage {
  uid: number
  source: Buffer
  flags: Set<string>
  receivedAt: Date
  modseq: number
}

interface StoredFolder {
  uidValidity: number
  uidNext: number
  specialUse?: string
  /**
   * A folder with \Noselect among these is listed without a status.
   */
  flags?: string[]
  owner?: string
  /** Undefined if all flags can be stored. */
  permanentFlags?: Set<string>
  messages: StoredMessage[]
}

/** A mailbox in memory, which behaves like a real server and fails on demand. */
export class TestMailbox implements MailboxConnection {
  readonly capabilities = new Set(['CONDSTORE', 'MOVE', 'SORT', 'SPECIAL-USE', 'UIDPLUS'])
  mixesUpMovedUids = false
  readonly folders = new Map<string, StoredFolder>()
  /** The names of the methods that were called. */
  readonly calls: string[] = []
  /** Makes the next call of a method fail, before it has changed anything, or after that. */
  readonly faults: { method: string; kind: FailureKind; at?: 'after' }[] = []
  /**
   * The first message gets 2, so the 1 that highestModseq reports for an empty folder is below
   * that of any delivered message.
   */
  #modseq = 1
  /**
   * Counts up with each added folder, so a folder that is deleted and created again under the same
   * path gets another UIDVALIDITY.
   */
  #uidValidity = 1000

  constructor(folders: Record<string, Partial<StoredFolder>> = { INBOX: {} }) {
    for (const [path, folder] of Object.entries(folders)) this.#add(path, folder)
  }

  /** Returns the same mailbox, which rejects all calls once the signal is aborted. */
  withSignal(signal: AbortSignal): MailboxConnection {
    // Methods are applied to the real object, because private fields can't be reached through a
    // proxy. The signal is checked only when a call starts: work that has begun goes on, and calls
    // that a method makes on `this` are not checked again.
    return new Proxy<MailboxConnection>(this, {
      get: (_, name) => {
        const value: unknown = Reflect.get(this, name)
        if (typeof value !== 'function') return value
        return (...args: unknown[]) => (signal.aborted ? Promise.reject(signal.reason) : value.apply(this, args))
      },
    })
  }

  /**
   * The same object serves both purposes, so tests find background calls in the same `calls` and
   * can plan faults for them in the same `faults`.
   */
  inBackground() {
    return this
  }

  verify() {
    return this.#do('verify', () => {})
  }

  signInAgain() {
    this.calls.push('signInAgain')
  }

  /**
   * For "A/B", the name is "B" and the parent "A". Without a slash, lastIndexOf returns -1, so the
   * name is the whole path and the parent is empty.
   */
  list() {
    return this.#do(
      'list',
      (): FolderList => ({
        prefix: '',
        folders: Array.from(
          this.folders,
          ([path, { messages, uidNext, uidValidity, specialUse, flags = [], owner }]) => ({
            path,
            name: path.slice(path.lastIndexOf('/') + 1),
            delimiter: '/',
            parentPath: path.slice(0, Math.max(path.lastIndexOf('/'), 0)),
            flags: new Set(flags),
            specialUse,
            subscribed: true,
            owner,
            ...(!flags.includes('\\Noselect') && {
              status: {
                messages: messages.length,
                unseen: messages.filter((message) => !message.flags.has('\\Seen')).length,
                uidNext,
                uidValidity,
                highestModseq: highestModseq(messages),
              },
            }),
          }),
        ),
      }),
    )
  }

  select(path: string) {
    return this.#do('select', (): FolderSelection => {
      const { uidValidity, uidNext, messages, permanentFlags } = this.#folder(path)
      const exists = messages.length
      return { uidValidity, uidNext, exists, permanentFlags, highestModseq: highestModseq(messages), readOnly: false }
    })
  }

  search(path: string, node: SearchNode) {
    return this.#do('search', () => this.#find(path, node).map(({ uid }) => uid))
  }

  /**
   * Newest first, with the higher UID first among equal dates. Sorting in place is harmless to the
   * folder, because #find returns a new array.
   */
  sort(path: string, node: SearchNode) {
    return this.#do('sort', () =>
      this.#find(path, node)
        .sort((a, b) => b.receivedAt.getTime() - a.receivedAt.getTime() || b.uid - a.uid)
        .map(({ uid }) => uid),
    )
  }

  /**
   * Results come in the order of the folder, not of `uids`, and UIDs that don't exist are left
   * out.
   */
  fetch(path: string, uids: Uids, request: FetchRequest) {
    return this.#do('fetch', () => this.#select(path, uids).map((message) => toFetchedMessage(message, request)))
  }

  /**
   * Returns the UIDs of the messages that were left unchanged because a condition didn't hold.
   */
  store(path: string, uids: readonly number[], { add = [], remove = [], unchangedSince, isFirst }: FlagChange) {
    return this.#do('store', () => {
      // Checked before any message is touched, so one flag that is too long rejects the whole
      // change.
      if (add.some((flag) => flag.length > MAX_FLAG_LENGTH)) throw new BridgeError('rejected')
      const selected = this.#select(path, uids)
      // With unchangedSince "5", a message with modseq 5 is changed and one with 6 is skipped.
      // With isFirst, a message that already has all the added flags is skipped, so of two callers
      // only the first one succeeds.
      const isSkipped = ({ modseq, flags }: StoredMessage) =>
        (unchangedSince !== undefined && modseq > Number(unchangedSince)) ||
        (isFirst === true && add.every((flag) => flags.has(flag)))
      const skipped = selected.filter(isSkipped)
      for (const message of selected.filter((each) => !skipped.includes(each))) {
        // A flag in both lists ends up removed, as the difference is taken last.
        message.flags = message.flags.union(new Set(add)).difference(new Set(remove))
        // Rises even if the flags stay the same.
        message.modseq = ++this.#modseq
      }
      return skipped.map(({ uid }) => uid)
    })
  }

  move(path: string, uids: readonly number[], destination: string) {
    return this.#do('move', (): Moved => {
      // Looked up first, so that a missing destination fails before anything is removed from the
      // source folder.
      const target = this.#folder(destination)
      // Each message keeps its source, flags and date, but gets a new UID and modseq from deliver.
      const moved = this.#remove(path, uids).map(({ uid, source, flags, receivedAt }) => {
        return [uid, this.deliver(destination, source, [...flags], receivedAt)] as const
      })
      const newUids = new Map(moved)
      // If 1, 2 and 3 are requested and the folder has only 1 and 3, `uids` maps these two to
      // their new UIDs and `gone` is [2].
      return { uidValidity: target.uidValidity, uids: newUids, gone: uids.filter((uid) => !newUids.has(uid)) }
    })
  }

  expunge(path: string, uids: readonly number[]) {
    return this.#do('expunge', () => {
      this.#remove(path, uids)
    })
  }

  append(path: string, { source, flags, receivedAt }: NewMessage) {
    return this.#do('append', (): Appended => {
      const { uidValidity } = this.#folder(path)
      return { uid: this.deliver(path, Buffer.from(source), flags, receivedAt), uidValidity }
    })
  }

  createFolder(path: string) {
    return this.#do('createFolder', () => {
      if (this.folders.has(path)) throw new BridgeError('exists')
      this.#add(path, {})
      return path
    })
  }

  /**
   * Creating the folder takes the lock: if it exists, the call rejects with "exists" and nothing
   * is fetched. Recorded as createFolder and fetch, so faults have to be planned under those
   * names.
   */
  async createLock(name: string, path: string, uids: readonly number[]) {
    await this.createFolder(name)
    return this.fetch(path, uids, { flags: true })
  }

  renameFolder(path: string, newPath: string) {
    return this.#do('renameFolder', () => {
      this.#folder(path)
      // Iterates over a copy, because the loop adds entries. In the live Map, renaming "A" to
      // "A/B" would reach the new "A/B", which also starts with "A/", and never end.
      for (const [old, folder] of [...this.folders]) {
        // The slash keeps "Work2" from being taken for a subfolder of "Work".
        if (old !== path && !old.startsWith(`${path}/`)) continue
        this.folders.delete(old)
        // When "Work" becomes "Jobs", "Work/Old" becomes "Jobs" + "/Old". The folder object is
        // kept, and with it the UIDs and UIDVALIDITY.
        this.folders.set(newPath + old.slice(path.length), folder)
      }
    })
  }

  deleteFolder(path: string) {
    return this.#do('deleteFolder', () => {
      this.#folder(path)
      this.folders.delete(path)
    })
  }

  quota() {
    return this.#do('quota', () => undefined)
  }

  close() {
    this.calls.push('close')
  }

  /** Adds a message to a folder, as another program would. Returns its UID. */
  deliver(path: string, source: string | Buffer, flags: string[] = [], receivedAt = new Date()): number {
    // Called directly, deliver is neither recorded nor affected by faults, since it doesn't pass
    // through #do.
    const folder = this.#folder(path)
    const uid = folder.uidNext++
    // The source is copied, so later changes to the caller's buffer don't reach the stored
    // message.
    const message = { uid, source: Buffer.from(source), flags: new Set(flags), receivedAt, modseq: ++this.#modseq }
    folder.messages.push(message)
    return uid
  }

  /**
   * Given values override the defaults. Whoever passes messages must also pass a uidNext above
   * their UIDs, or deliver hands them out again.
   */
  #add(path: string, folder: Partial<StoredFolder>): void {
    this.folders.set(path, { uidValidity: this.#uidValidity++, uidNext: 1, messages: [], ...folder })
  }

  /**
   * A fault is removed when it is used, so two for the same method hit two successive calls. With
   * `at: 'after'`, the work is done but its result is lost, as when a connection breaks before the
   * response. If the work itself throws, that error is the one reported.
   */
  async #do<T>(method: string, work: () => T): Promise<T> {
    this.calls.push(method)
    const index = this.faults.findIndex((fault) => fault.method === method)
    // The check for a negative index matters: splice(-1, 1) would use up the last fault, which is
    // for another method.
    const [fault] = index < 0 ? [] : this.faults.splice(index, 1)
    if (fault && !fault.at) throw new BridgeError(fault.kind)
    const result = work()
    if (fault) throw new BridgeError(fault.kind)
    return result
  }

  #folder(path: string): StoredFolder {
    const folder = this.folders.get(path)
    if (!folder) throw new BridgeError('missing')
    return folder
  }

  /**
   * The Inbox is passed along for "-in:inbox", which compares messages across folders. If there is
   * none, it counts as empty.
   */
  #find(path: string, node: SearchNode): StoredMessage[] {
    const inbox = this.folders.get('INBOX')?.messages ?? []
    return this.#folder(path).messages.filter((message) => matches(message, node, inbox))
  }

  /**
   * A string is a UID set such as "1:5,8" and is evaluated like a search, while a list is matched
   * by number.
   */
  #select(path: string, uids: Uids): StoredMessage[] {
    if (typeof uids === 'string') return this.#find(path, { uid: uids })
    return this.#folder(path).messages.filter(({ uid }) => uids.includes(uid))
  }

  #remove(path: string, uids: readonly number[]): StoredMessage[] {
    const removed = this.#select(path, uids)
    const folder = this.#folder(path)
    folder.messages = folder.messages.filter((message) => !removed.includes(message))
    return removed
  }
}

function highestModseq(messages: StoredMessage[]): string {
  // Without the 1, an empty folder would yield -Infinity.
  return String(Math.max(1, ...messages.map(({ modseq }) => modseq)))
}

/**
 * Contains only what was requested, besides UID and modseq. Without the labels header, the labels
 * are an empty set. Flags are copied, but headers, source and parts are views of the stored bytes,
 * which callers must not modify.
 */
function toFetchedMessage(message: StoredMessage, request: FetchRequest): FetchedMessage {
  const { uid, source, flags, receivedAt, modseq } = message
  return {
    uid,
    modseq: String(modseq),
    ...(request.flags && { flags: new Set(flags) }),
    ...(request.internalDate && { internalDate: receivedAt }),
    ...(request.size && { size: source.length }),
    ...(request.headers && { headers: source.subarray(0, endOfHeaders(source, 0, source.length).bodyStart) }),
    ...(request.threadId && { threadId: last(messageHeaders(source), THREAD_HEADER)?.trim() }),
    ...(request.labels && { labels: new Set(last(messageHeaders(source), LABELS_HEADER)?.trim().split(',')) }),
    ...(request.source && { source: pieceOf(source, request.source === true ? {} : request.source) }),
    ...(request.bodyStructure && { bodyStructure: structure(parseMessage(source)) }),
    ...(request.parts && {
      parts: new Map(request.parts.map(({ key, ...piece }) => [key, pieceOf(section(source, key), piece)])),
    }),
  }
}

/**
 * Parts with subparts list these recursively; others have an encoding and the size of the body as
 * it stands in the source, before decoding.
 */
function structure(part: ParsedNode): BodyStructure {
  const { type, params, subParts, bodyStart, bodyEnd, encoding, disposition, name, cid } = part
  return {
    type,
    parameters: Object.fromEntries(params),
    ...(disposition && { disposition, dispositionParameters: name ? { filename: name } : {} }),
    ...(cid && { id: `<${cid}>` }),
    ...(subParts ? { childNodes: subParts.map(structure) } : { encoding, size: bodyEnd - bodyStart }),
  }
}

/**
 * A start of 10 and a maxLength of 5 give bytes 10 to 14. Beyond the end, the piece is shorter or
 * empty.
 */
function pieceOf(bytes: Buffer, { start = 0, maxLength = bytes.length }: Piece): Buffer {
  return bytes.subarray(start, start + maxLength)
}

/**
 * Returns the bytes without decoding them, and an empty buffer if there is no such part.
 */
function section(source: Buffer, key: string): Buffer {
  const part = findPart(parseMessage(source), key)
  return part ? source.subarray(part.bodyStart, part.bodyEnd) : Buffer.alloc(0)
}

/**
 * The key that a node has decides its kind; gmraw is what remains at the end.
 */
function matches(message: StoredMessage, node: SearchNode, inbox: StoredMessage[]): boolean {
  const { uid, source, flags, receivedAt, modseq } = message
  if ('and' in node) return node.and.every((each) => matches(message, each, inbox))
  if ('or' in node) return node.or.some((each) => matches(message, each, inbox))
  if ('not' in node) return !matches(message, node.not, inbox)
  if ('flag' in node) return flags.has(node.flag) === node.set
  // Only the received date is shifted to the server's zone: 16:00 UTC is hour 25 there, so it
  // counts as the next day. `since` includes the given day, `before` excludes it.
  if ('since' in node) return dayOf(receivedAt, TIME_ZONE_OFFSET) >= dayOf(node.since)
  if ('before' in node) return dayOf(receivedAt, TIME_ZONE_OFFSET) < dayOf(node.before)
  if ('larger' in node) return source.length > node.larger
  if ('smaller' in node) return source.length < node.smaller
  if ('modseq' in node) return modseq >= Number(node.modseq)
  if ('uid' in node) return node.uid.split(',').some((range) => isInRange(uid, range))
  if ('field' in node) return contains(textOf(source, node.field), node.value)
  if ('header' in node) return contains(last(messageHeaders(source), node.header), node.value)
  if ('thread' in node) return last(messageHeaders(source), THREAD_HEADER)?.trim() === node.thread
  // All words must hold. Evaluation stops at the first that doesn't, so an unknown word is
  // rejected only if it is reached for some message.
  return node.gmraw.split(' ').every((word) => {
    if (word === 'has:attachment') return hasAttachment(parseMessage(source))
    // Copies in different folders have different UIDs, so they are recognized by equal bytes.
    if (word === '-in:inbox') return !inbox.some((other) => other.source.equals(source))
    throw new BridgeError('rejected')
  })
}

/** Servers count days in their own time zone. */
function dayOf(date: Date, zone = 0): number {
  return Math.floor((date.getTime() / 3_600_000 + zone) / 24)
}

function isInRange(uid: number, range: string): boolean {
  // A single number is a range of itself: "7" gives 7 for both ends.
  const [first, last = first] = range.split(':')
  return uid >= Number(first) && (last === '*' || uid <= Number(last))
}

/**
 * "body" covers the text parts, "text" also the raw headers before them, and any other field is
 * taken as the name of a header, which may be absent.
 */
function textOf(source: Buffer, field: string): string | undefined {
  const headers = messageHeaders(source)
  if (field !== 'body' && field !== 'text') return last(headers, field)
  const texts = partsOf(parseMessage(source)).filter(({ type }) => type.startsWith('text/'))
  const body = texts.map((part) => String(partBytes(source, part)))
  return (field === 'text' ? [...headers.map(({ raw }) => raw), ...body] : body).join('\n')
}

/**
 * Ignores case. A missing text never matches, not even an empty search value.
 */
function contains(text: string | undefined, part: string): boolean {
  return text?.toLowerCase().includes(part.toLowerCase()) === true
}
