import type { ImportOptions, ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import { isSettled } from '../../../shared/mail/mail-transfer.ts'
import type { MailImportMembers } from '../../api/mail-import.ts'
import type { LiveSource } from '../../api/source.ts'
import type { Clock } from '../../lib/clock.ts'
import { Store } from '../../lib/store.ts'
import { Task } from '../../lib/task.ts'
import { FALLBACK_ERROR, hasCode } from './import-errors.ts'
import { importMessage } from './import-message.ts'
import { type ImportRow, importRow, isImportable, needsUpload, type RowState, withReceipt } from './import-row.ts'
import { type FileScan, scanFiles } from './import-scan.ts'
import type { MboxFormat } from './mbox-messages.ts'
import type { ImportMessageFile } from './message-files.ts'
import { reviewMessage } from './review-message.ts'
import type { Destinations, SelectedBackup } from './saved-folders.ts'

const BATCH_SIZE = 100

export interface ImportState {
  options?: ImportOptions
  /** Where and how messages are imported that don't come from a backup with folder information. */
  choices: { mailboxId: string; seen: boolean; useMessageDate: boolean }
  /** The current batch. */
  rows: ImportRow[]
  waiting: ImportMessageFile[]
  /** Selected MBOX files whose format the user has yet to select. */
  filesWithoutFormat?: File[]
  format: MboxFormat
  backups: SelectedBackup[]
  /** Whether the folders, flags and dates in backups are restored. */
  restoring: boolean
  destinations?: Destinations
  /** Whether folders are being created. */
  preparing: boolean
  notice: string
  /**
   * When the review or import continues automatically because the mail server accepts uploads again, in milliseconds.
   */
  resumeTime?: number
  /** Whether the user has started the import of all selected messages. */
  isImportingAll: boolean
  /** Messages of the current import that are in the account and no longer in the batch. */
  finished: Record<'imported' | 'present', number>
}

type ImportJob = 'scan' | 'review' | 'import' | 'check' | 'remove' | 'history'

function initialState(): ImportState {
  return {
    choices: { mailboxId: '', seen: true, useMessageDate: true },
    rows: [],
    waiting: [],
    format: 'mboxrd',
    backups: [],
    restoring: true,
    preparing: false,
    notice: '',
    isImportingAll: false,
    finished: { imported: 0, present: 0 },
  }
}

export type ImportSource = LiveSource & { mailImport: MailImportMembers }

/** Imports message files into an account: reads them, has the server review each one, and imports the reviewed ones. */
export class ImportStore extends Store<ImportState> {
  readonly task = new Task()
  /** Replaced when the user signs in again, since requests of the previous sign-in fail. */
  source: ImportSource
  readonly #onChanged: () => void
  readonly clock: Clock
  /** Keys of the rows that `importAll` has processed, whether successfully or not. */
  readonly #processed = new Set<string>()

  constructor(source: ImportSource, onChanged: () => void, clock: Clock) {
    super(initialState())
    this.source = source
    this.#onChanged = onChanged
    this.clock = clock
    this.effect(
      () => [],
      () => {
        void this.#loadOptions()
        return () => this.task.cancel()
      },
    )
    this.effect(
      () => [this.state.resumeTime],
      (time) => this.#resumeAt(time),
    )
  }

  get api(): MailImportMembers {
    return this.source.mailImport
  }

  /** Updates the receipt in the history and in its rows. */
  updateReceipt = (receipt: ImportReceipt): void => {
    const { options, rows } = this.state
    if (!options) return
    const exists = options.items.some(({ id }) => id === receipt.id)
    const items = exists
      ? options.items.map((item) => (item.id === receipt.id ? receipt : item))
      : [...options.items, receipt]
    this.set({ options: { ...options, items }, rows: withReceipt(rows, receipt) })
  }

  changed = (): void => this.#onChanged()

  reload = (): Promise<boolean> => this.#run('history', () => this.#reloadHistory())

  choose(changes: Partial<ImportState['choices']>): void {
    const choices = { ...this.state.choices, ...changes }
    const folder = this.state.options?.folders.find(({ id }) => id === choices.mailboxId)
    this.set({ choices: { ...choices, seen: choices.seen && folder?.maySetSeen === true } })
  }

  /** Reads the selected files. If one of them is invalid, none is added. */
  add(files: File[], format?: MboxFormat): Promise<boolean> {
    return this.#run('scan', async (signal, setProgress) => {
      const { options } = this.state
      if (!options || files.length === 0) return
      try {
        const scans = await scanFiles(files, format, {
          ...options,
          selected: this.#selectedFiles(),
          signal,
          setProgress,
        })
        if (scans) this.#enqueue(scans, options.uploadBytes)
        else this.set({ filesWithoutFormat: files })
      } catch (error) {
        if (!signal.aborted) throw error
        this.set({ notice: 'Archive scan stopped. No messages from this selection were added.' })
      }
    })
  }

  /**
   * Uploads files and has the server review them. "expired": only those whose earlier upload the server has deleted.
   */
  review = (scope: 'all' | 'expired' = 'all'): Promise<boolean> => {
    const { rows } = this.state
    this.set({ resumeTime: undefined, isImportingAll: false })
    if (this.#isBlocked()) return Promise.resolve(false)
    return this.#run('review', async (signal, setProgress) => {
      const uploadBytes = this.state.options?.uploadBytes ?? 0
      const now = Date.now()
      const rowsToReview = rows.filter(
        (row) => isImportable(row.file, uploadBytes) && (row.receipt ? needsUpload(row, now) : scope === 'all'),
      )
      const reviewedIds = new Set<string>()
      for (const [done, { key }] of rowsToReview.entries()) {
        const row = this.#row(key)
        if (signal.aborted) return
        setProgress({ done, total: rowsToReview.length })
        if (!row || (row.receipt && reviewedIds.has(row.receipt.id))) continue
        const canContinue = await reviewMessage(this, row, signal)
        const id = this.#row(key)?.receipt?.id
        if (id) reviewedIds.add(id)
        if (!canContinue) return
      }
    })
  }

  /** Imports the reviewed messages one by one, and stops if it is unclear whether one was imported. */
  importReviewed = (): Promise<boolean> =>
    this.#run('import', async (signal, setProgress) => {
      const reviewed = this.reviewed()
      try {
        for (const [done, receipt] of reviewed.entries()) {
          setProgress({ done, total: reviewed.length })
          if (signal.aborted || !(await importMessage(this, receipt))) return
        }
        this.set({ notice: this.#summary() })
      } finally {
        this.#onChanged()
      }
    })

  /** Reviews and imports all selected messages one by one. Those that fail stay in the batch. */
  importAll = (): Promise<boolean> => {
    this.#processed.clear()
    return this.#importAll()
  }

  #importAll(): Promise<boolean> {
    this.set({ resumeTime: undefined, isImportingAll: true })
    if (this.#isBlocked()) return Promise.resolve(false)
    return this.#run('import', async (signal, setProgress) => {
      const remainingRows = () => this.state.rows.filter((row) => this.#canImport(row) && !this.#processed.has(row.key))
      const total = this.#finishedCount() + remainingRows().length + this.state.waiting.length
      try {
        for (let [row] = remainingRows(); row || (await this.#loadNextBatch()); [row] = remainingRows()) {
          if (signal.aborted) return
          if (!row) continue
          if (!(await this.#reviewAndImport(row, signal))) return
          this.#processed.add(row.key)
          setProgress({ done: total - remainingRows().length - this.state.waiting.length, total })
        }
        this.set({ isImportingAll: false, notice: this.#summary() })
      } finally {
        this.#onChanged()
      }
    })
  }

  /** How many messages `importAll` would import, including those not reviewed yet. */
  remaining(): number {
    return this.state.rows.filter((row) => this.#canImport(row)).length + this.state.waiting.length
  }

  /** The receipts of messages that have been reviewed but not imported. */
  reviewed(): ImportReceipt[] {
    const ready = this.state.rows.flatMap(({ receipt, needsReview }) => (receipt && !needsReview ? receipt : []))
    return [...new Map(ready.map((receipt) => [receipt.id, receipt])).values()].filter(
      ({ phase }) => phase === 'prepared',
    )
  }

  check = (id: string): Promise<boolean> =>
    this.#run('check', async () => {
      const receipt = await this.api.check(id)
      this.updateReceipt(receipt)
      this.#onChanged()
      if (receipt.phase === 'pending')
        this.set({
          notice:
            'No matching message is confirmed yet. The original request may still finish. Tavro will not resend it automatically.',
        })
    })

  remove = ({ key, receipt, upload }: ImportRow): Promise<boolean> =>
    this.#run('remove', async () => {
      const isShared = this.state.rows.some((row) => row.key !== key && row.receipt && row.receipt.id === receipt?.id)
      if (receipt?.phase === 'prepared' && !isShared) await this.api.cancel(receipt)
      if (upload) await this.api.release(upload.uploadId)
      this.set({ rows: this.state.rows.filter((row) => row.key !== key) })
      await this.#reloadHistory()
    })

  /** Cancels a review, or removes a finished import from the history. */
  drop = (receipt: ImportReceipt): Promise<boolean> =>
    this.#run('history', async () => {
      await (receipt.phase === 'prepared' ? this.api.cancel(receipt) : this.api.forget(receipt))
      await this.#reloadHistory()
    })

  clearCompleted = (items: readonly ImportReceipt[]): Promise<boolean> =>
    this.#run('history', async (signal) => {
      for (const item of items)
        if (isSettled(item.phase) && !signal.aborted) await this.api.forget(item).catch(ignoreNotFound)
      await this.#reloadHistory()
    })

  /** Moves waiting messages into the batch. Returns false if there are none or the batch is full. */
  async #loadNextBatch(): Promise<boolean> {
    const { options, waiting, rows } = this.state
    const remainingRows = rows.filter(({ state }) => !isInAccount(state))
    const room = BATCH_SIZE - remainingRows.length
    if (waiting.length === 0 || room <= 0) return false
    const next = waiting.slice(0, room).map((file) => importRow(file, options?.uploadBytes ?? 0))
    const finished = { imported: this.#count('imported'), present: this.#count('present') }
    this.set({ rows: [...remainingRows, ...next], waiting: waiting.slice(room), finished })
    await this.#reloadHistory().catch(() => {})
    return true
  }

  #isBlocked(): boolean {
    const { rows, destinations, preparing, restoring } = this.state
    return preparing || (restoring && !destinations && rows.some(({ file }) => file.backup))
  }

  /** Whether a message can be imported. Once the server has been asked to import it, its result can only be checked. */
  #canImport({ file, receipt }: ImportRow): boolean {
    const { phase = 'prepared' } = receipt ?? {}
    return isImportable(file, this.state.options?.uploadBytes ?? 0) && phase === 'prepared'
  }

  #count(phase: 'imported' | 'present'): number {
    return this.state.finished[phase] + this.state.rows.filter(({ state }) => state === phase).length
  }

  #finishedCount(): number {
    return this.#count('imported') + this.#count('present')
  }

  #summary(): string {
    const { rows, waiting } = this.state
    const attention = rows.filter(({ state }) => !isInAccount(state)).length
    const parts = [`${this.#count('imported').toLocaleString()} imported`]
    if (this.#count('present')) parts.push(`${this.#count('present').toLocaleString()} already present`)
    if (attention) parts.push(`${attention} not imported, see above`)
    if (waiting.length) parts.push(`${waiting.length.toLocaleString()} waiting until those are removed from the queue`)
    return `${parts.join(', ')}.`
  }

  /** Reviews a message if necessary and imports it. Returns whether the import can continue with the next one. */
  async #reviewAndImport(row: ImportRow, signal: AbortSignal): Promise<boolean> {
    const isReviewed = row.receipt && !needsUpload(row, Date.now())
    if (!isReviewed && !(await reviewMessage(this, row, signal))) return false
    const receipt = this.#row(row.key)?.receipt
    const isReady = receipt && !isSettled(receipt.phase) && !this.#row(row.key)?.needsReview
    if (!isReady) return true
    if (signal.aborted || !(await importMessage(this, receipt))) return false
    // When the server restarts, it loses the uploads of messages that have been reviewed.
    const latest = this.#row(row.key)
    return !(isReviewed && latest?.needsReview) || this.#reviewAndImport(latest, signal)
  }

  async #run(job: ImportJob, work: Parameters<Task['run']>[0]): Promise<boolean> {
    if (this.task.state.busy) return false
    this.set({ notice: '' })
    return this.task.run(work, FALLBACK_ERROR, job)
  }

  async #loadOptions(): Promise<void> {
    await this.task.run(
      async (signal) => {
        const options = await this.api.options(signal)
        signal.throwIfAborted()
        const defaultFolder =
          options.folders.find(({ role }) => role === 'inbox') ?? options.folders.find(({ role }) => role !== 'drafts')
        this.set({ options })
        this.choose({ mailboxId: defaultFolder?.id ?? '', seen: true })
      },
      FALLBACK_ERROR,
      'options',
    )
  }

  async #reloadHistory(): Promise<void> {
    const options = await this.api.options()
    if (this.isRunning) this.set({ options })
  }

  /** Reloads the history. Returns false if the server is unavailable. */
  canReloadHistory(): Promise<boolean> {
    return this.#reloadHistory().then(
      () => true,
      () => false,
    )
  }

  #selectedFiles(): ImportMessageFile[] {
    return [...this.state.rows.map(({ file }) => file), ...this.state.waiting]
  }

  #enqueue(scans: FileScan[], uploadBytes: number): void {
    const { waiting, backups } = this.state
    // Messages that are already in the account are listed in the history.
    const rows = this.state.rows.filter(({ state }) => !isInAccount(state))
    const messages = [...waiting, ...scans.flatMap((scan) => scan.messages)]
    const room = Math.max(0, BATCH_SIZE - rows.length)
    const newBackups = scans.flatMap(({ name, backup }): SelectedBackup[] => (backup ? [{ index: backup, name }] : []))
    const ignored = scans.reduce((sum, scan) => sum + scan.ignored, 0)
    this.set({
      rows: [...rows, ...messages.slice(0, room).map((file) => importRow(file, uploadBytes))],
      waiting: messages.slice(room),
      finished: { imported: 0, present: 0 },
      filesWithoutFormat: undefined,
      ...(newBackups.length > 0 && { backups: [...backups, ...newBackups], destinations: undefined }),
      ...(ignored > 0 && {
        notice: `${ignored} ZIP ${ignored === 1 ? 'entry was' : 'entries were'} not .eml message files (including folders). Only .eml messages were selected.`,
      }),
    })
  }

  #row(key: string): ImportRow | undefined {
    return this.state.rows.find((row) => row.key === key)
  }

  /** Changes all rows that match. */
  update(matches: (row: ImportRow) => boolean, changes: Partial<ImportRow>): void {
    if (this.isRunning) this.set({ rows: this.state.rows.map((row) => (matches(row) ? { ...row, ...changes } : row)) })
  }

  /**
   * Continues the review or import at the given time. Nothing is running until then, so the user can import the
   * messages reviewed so far before the server deletes their uploads.
   */
  #resumeAt(time: number | undefined): (() => void) | undefined {
    if (time === undefined) return undefined
    return this.clock.after(Math.max(0, time - Date.now()), () => {
      if (this.task.state.busy || this.state.preparing) this.set({ resumeTime: Date.now() + 1000 })
      else void (this.state.isImportingAll ? this.#importAll() : this.review())
    })
  }
}

/** The server deletes the oldest entries itself when the history is full. */
function ignoreNotFound(error: unknown): void {
  if (!hasCode(error, 'IMPORT_NOT_FOUND')) throw error
}

/** Whether the message is in the account. */
function isInAccount(state: RowState): boolean {
  return state === 'imported' || state === 'present'
}
