import type { ImapAttribute, ImapFlow, ImapResponse, MailboxObject } from 'imapflow'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { BridgeError } from '../bridge-error.ts'
import type { ImapFlowInternals, UntaggedHandlers } from './imapflow-internals.ts'
import type { Pipeline } from './pipeline.ts'
import { MAX_IN_FLIGHT, type ServerQuirks } from './server-quirks.ts'
import { UnorderedReads } from './unordered-reads.ts'

/** Some servers take long to open a folder with more messages than this. */
const LARGE_FOLDER = 5000

/**
 * ImapFlow with its internal `exec`, which throws an error with the response code if the server rejects a command. The
 * public methods often return `false` instead and hide the reason.
 */
export interface ImapFlowExecutor extends ImapFlowInternals {
  /** The listed folders, by path. */
  folders: Map<string, object>
}

/** The folder that is selected once all commands sent so far have been processed. */
interface Selection {
  path: string
  mailbox: Promise<MailboxObject>
  /** Whether some servers would take long to select it again. */
  isLarge: boolean
}

interface UnorderedBatch {
  reads: UnorderedReads
  /** How many of the reads are for a folder with this UIDVALIDITY, as it was listed. */
  expected: Map<number, number>
  /** How often a folder with this UIDVALIDITY was opened. */
  selected: Promise<ReadonlyMap<number, number>>
}

/** The server has not responded, or the response may belong to another folder. */
class Unanswered extends Error {}

/** The folder that is selected on a connection. Opens folders and reads in them with as few round trips as possible. */
export class SelectedFolder {
  readonly #client: ImapFlow & ImapFlowExecutor
  readonly #pipeline: Pipeline
  readonly #quirks: ServerQuirks
  #selection: Selection | undefined
  /** Whether several reads are being sent together. */
  #isPipelining = false
  /** Collects the reads for a server that responds in any order. */
  #unorderedBatch: UnorderedBatch | undefined

  constructor(client: ImapFlow & ImapFlowExecutor, pipeline: Pipeline, quirks: ServerQuirks) {
    this.#client = client
    this.#pipeline = pipeline
    this.#quirks = quirks
  }

  get isLarge(): boolean {
    return this.#selection?.isLarge === true
  }

  isSelected(path: string): boolean {
    return this.#selection?.path === path
  }

  /**
   * Reads something about all folders. For the selected folder, servers report its STATUS as of the last time they
   * looked, so they are made to look again first.
   */
  async readAllFolders<T>(read: () => Promise<T>): Promise<T> {
    if (this.#unorderedBatch) throw new Unanswered()
    const selection = this.#selection
    const usesNoop = selection?.isLarge === true && !this.#isPipelining
    if (usesNoop) await this.command('NOOP')
    return this.#pipeline.sendTogether(() => {
      if (selection && !usesNoop) awaitLater(this.select(selection.path))
      return read()
    })
  }

  /** Sends several reads at the same time. Returns undefined for those that have to be repeated one by one. */
  async readTogether(
    reads: readonly (() => Promise<unknown>)[],
  ): Promise<(PromiseSettledResult<unknown> | undefined)[]> {
    const outcomes = this.#quirks.answersInOrder ? await this.#readInOrder(reads) : await this.#readUnordered(reads)
    return outcomes.map((outcome) => (outcome && isUnanswered(outcome) ? undefined : outcome))
  }

  async #readInOrder(reads: readonly (() => Promise<unknown>)[]): Promise<PromiseSettledResult<unknown>[]> {
    const quirks = this.#quirks
    const outcomes = await this.#pipelineReads(reads.length > 1, () => Promise.allSettled(reads.map((read) => read())))
    // Some servers reject commands that arrive before the previous one is done.
    const { maxInFlight } = quirks
    for (const [index, outcome] of outcomes.entries()) {
      if (maxInFlight === 1 || !isBadCommand(outcome)) continue
      quirks.maxInFlight = 1
      const [retried] = await Promise.allSettled([reads[index]!()])
      outcomes[index] = retried
      if (isBadCommand(retried)) quirks.maxInFlight = maxInFlight
    }
    return outcomes
  }

  async #readUnordered(
    reads: readonly (() => Promise<unknown>)[],
  ): Promise<(PromiseSettledResult<unknown> | undefined)[]> {
    if (reads.length === 1 || this.#quirks.maxInFlight < MAX_IN_FLIGHT) return reads.map(() => undefined)
    if (!this.#hasSelection) await this.select('INBOX')
    const unorderedReads = new UnorderedReads()
    const selected = Promise.withResolvers<ReadonlyMap<number, number>>()
    this.#selection = undefined
    this.#unorderedBatch = { reads: unorderedReads, expected: new Map(), selected: awaitLater(selected.promise) }
    const outcomes = Promise.allSettled(reads.map((read) => read()))
    this.#unorderedBatch = undefined
    this.#pipeline.maxInFlight = 2 * reads.length
    await unorderedReads.send(this.#client).then(selected.resolve, selected.reject)
    return outcomes
  }

  select(path: string, options?: { readOnly: boolean }): Promise<MailboxObject> {
    const { folders } = this.#client
    // Otherwise ImapFlow would send a LIST command for each new folder on each connection.
    if (!folders.has(path)) folders.set(path, {})
    const selection: Selection = { path, mailbox: this.#client.mailboxOpen(path, options), isLarge: false }
    this.#selection = selection
    selection.mailbox.then(
      ({ exists }) => {
        selection.isLarge = exists > LARGE_FOLDER
      },
      () => {
        if (this.#selection === selection) this.#selection = undefined
      },
    )
    return selection.mailbox
  }

  /**
   * Whether any folder is selected. Servers that respond in any order check this before they have processed a SELECT
   * command that is still pending, so they would reject a read that follows it immediately.
   */
  get #hasSelection(): boolean {
    return this.#client.state === this.#client.states.SELECTED
  }

  async ensureSelected(path: string): Promise<void> {
    if (this.#selection?.path !== path) return this.selectFresh(path)
    this.#checkUidValidity(path, await this.#selection.mailbox)
  }

  /** Selects a folder, including all messages that have arrived until now. */
  async selectFresh(path: string): Promise<void> {
    if (!this.#usesNoop(path)) return this.#checkUidValidity(path, await this.select(path))
    await this.command('NOOP')
    return this.ensureSelected(path)
  }

  /**
   * Whether to refresh the folder with NOOP, which is quicker than selecting a large one again. NOOP has to be sent
   * alone: when it is pipelined with other commands, servers look for new messages only after those.
   */
  #usesNoop(path: string): boolean {
    return this.#selection?.path === path && this.#selection.isLarge && !this.#isPipelining
  }

  /**
   * Selects a folder and reads in it with one round trip. The folder is selected again even if it already is, unless it
   * is large, so that the server sees all new messages.
   */
  async readFresh<T>(path: string, read: () => Promise<T>): Promise<T> {
    if (this.#unorderedBatch) return this.#readAside(path, read, this.#unorderedBatch)
    if (this.#usesNoop(path)) {
      await this.command('NOOP')
      return this.readSelected(read)
    }
    if (!this.#quirks.answersInOrder && !this.#hasSelection) await this.select(path)
    return this.#pipeline.sendTogether(() => this.#read(path, this.select(path), read))
  }

  async #readAside<T>(path: string, read: () => Promise<T>, batch: UnorderedBatch): Promise<T> {
    const result = awaitLater(batch.reads.inFolder(path, read))
    const uidValidity = this.#quirks.uidValidities.get(path)
    if (!uidValidity) return result
    batch.expected.set(uidValidity, (batch.expected.get(uidValidity) ?? 0) + 1)
    // A folder may have been deleted and created again, even between two reads.
    const selected = await batch.selected
    if ((selected.get(uidValidity) ?? 0) < batch.expected.get(uidValidity)!) throw new Unanswered()
    return result
  }

  /**
   * Sends two operations without waiting in between, if the server processes commands in order. The second one may only
   * read, and has to begin with selecting a folder: servers finish all previous commands before that.
   */
  async runPipelined<A, B>(first: () => Promise<A>, second: () => Promise<B>): Promise<[A, B]> {
    if (!this.#quirks.answersInOrder) return [await first(), await second()]
    return this.#pipelineReads(true, async () => {
      const [firstResult, secondResult] = [awaitLater(first()), awaitLater(second())]
      return [await firstResult, await secondResult]
    })
  }

  /** Sends the commands of `start` together. `isPipelining` says whether there are several reads. */
  async #pipelineReads<T>(isPipelining: boolean, start: () => Promise<T>): Promise<T> {
    this.#isPipelining = isPipelining
    try {
      return await this.#pipeline.sendTogether(start)
    } finally {
      this.#isPipelining = false
    }
  }

  /** Reads in the selected folder, as of the last time the server looked for new messages. */
  readSelected<T>(read: () => Promise<T>): Promise<T> {
    const { path, mailbox } = this.#selection!
    return this.#read(path, mailbox, read)
  }

  async #read<T>(path: string, mailbox: Promise<MailboxObject>, read: () => Promise<T>): Promise<T> {
    const result = awaitLater(this.#pipeline.sendTogether(read))
    this.#checkUidValidity(path, await mailbox)
    return result
  }

  /** Another program may have deleted the folder and created a new one, where the same UIDs are other messages. */
  #checkUidValidity(path: string, { uidValidity }: MailboxObject): void {
    const [current, expected] = [Number(uidValidity), this.#quirks.uidValidities.get(path)]
    if (!current || !expected || current === expected) return
    // Selected again, it may be the one that was listed.
    this.#selection = undefined
    throw new BridgeError('missing')
  }

  /**
   * Closes a folder, or a subfolder of it: Courier renames neither while they are open. CLOSE deletes all messages with
   * the flag \Deleted, even if another program has set it, unless the folder was opened read-only.
   */
  async deselect(path: string): Promise<void> {
    const selected = this.#selection?.path
    const delimiter = this.#client.namespace?.delimiter ?? ''
    if (selected === undefined || !(selected + delimiter).startsWith(path + delimiter)) return
    await this.select(selected, { readOnly: true })
    this.#selection = undefined
    await this.#client.mailboxClose()
  }

  /**
   * Returns a client on which ImapFlow's own commands believe that the folder is selected. It is, once they arrive at
   * the server.
   */
  clientFor(path: string): ImapFlow {
    const { states } = this.#client
    const exec: ImapFlowExecutor['exec'] = (...command) => {
      // ImapFlow retries by itself when the server is busy. By then, another folder may be selected.
      if (!this.#unorderedBatch && this.#selection?.path !== path) awaitLater(this.select(path))
      return this.#exec(...command)
    }
    return Object.create(this.#client, {
      mailbox: { value: { path } },
      state: { value: states.SELECTED },
      exec: { value: exec },
    }) as ImapFlow
  }

  async #exec(
    ...[command, attributes, options]: Parameters<ImapFlowInternals['exec']>
  ): ReturnType<ImapFlowInternals['exec']> {
    if (!this.#unorderedBatch) return this.#client.exec(command, attributes, options)
    if (!(await this.#unorderedBatch.reads.add(command, attributes, options?.untagged ?? {}))) throw new Unanswered()
    return { response: { tag: '', command: 'OK' }, next: () => {} }
  }

  async command(
    command: string,
    attributes: ImapAttribute[] = [],
    untagged: UntaggedHandlers = {},
  ): Promise<ImapResponse> {
    const { response, next } = await this.#exec(command, attributes, { untagged })
    next()
    // ImapFlow treats NO as "no such messages" here, which is right only for commands that read.
    if (/COPY|MOVE/.test(command) && response.command?.toUpperCase() === 'NO')
      throw Object.assign(new Error('Refused'), { response, responseStatus: 'NO' })
    return response
  }
}

function isUnanswered(outcome: PromiseSettledResult<unknown>): boolean {
  return outcome.status === 'rejected' && outcome.reason instanceof Unanswered
}

function isBadCommand(outcome: PromiseSettledResult<unknown>): boolean {
  return outcome.status === 'rejected' && (outcome.reason as { responseStatus?: string }).responseStatus === 'BAD'
}
