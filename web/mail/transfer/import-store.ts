import type { ImportOptions, ImportReceipt, ImportReviewAction } from '../../../shared/mail/mail-transfer.ts'
import { isSettled } from '../../../shared/mail/mail-transfer.ts'
import type { MailImportMembers } from '../../api/mail-import.ts'
import { rateLimitEnd } from '../../api/rate-limit.ts'
import { ApiError, isSessionExpired } from '../../api/request.ts'
import type { LiveSource } from '../../api/source.ts'
import type { Clock } from '../../lib/clock.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Store } from '../../lib/store.ts'
import { Task } from '../../lib/task.ts'
import { type ImportRow, importRow, isImportable, needsUpload, type RowState, withReceipt } from './import-row.ts'
import { type FileScan, scanFiles } from './import-scan.ts'
import type { MboxFormat } from './mbox-messages.ts'
import type { ImportMessageFile } from './message-files.ts'
import { type Destinations, restoreAction, type SelectedBackup } from './saved-folders.ts'

const BATCH = 100
/** What holds a long import up for a moment, while nobody watches it. */
const PASSING = ['FILE_TRANSFER_BUSY', 'CONNECTION_FAILED', 'IMPORT_CHECK_CONTINUE']
const PASSING_PAUSE = 10_000
/** When to look, in milliseconds, whether an import has arrived whose answer was lost. */
const LOOKS = [500, 3000, 15_000]
const FAILED = 'This operation could not be completed.'

export interface ImportState {
  options?: ImportOptions
  /** What is done with messages that bring no organisation of their own. */
  choices: { mailboxId: string; seen: boolean; useMessageDate: boolean }
  /** The batch that is worked on. */
  rows: ImportRow[]
  waiting: ImportMessageFile[]
  /** Chosen files that wait until the user has named their format. */
  unread?: File[]
  format: MboxFormat
  backups: SelectedBackup[]
  /** Folders, marks and dates of backups are restored, too. */
  restoring: boolean
  destinations?: Destinations
  /** Folders are being made. */
  preparing: boolean
  notice: string
  /** When the mail server takes uploads again, in milliseconds; the review or the import goes on then. */
  resumesAt?: number
  /** The user has confirmed the import of all that was chosen. */
  importsAll: boolean
  /** What has come in of it, and has left the batch. */
  finished: Record<'imported' | 'present', number>
}

type ImportJob = 'scan' | 'review' | 'import' | 'check' | 'remove' | 'history'

function opening(): ImportState {
  return {
    choices: { mailboxId: '', seen: true, useMessageDate: true },
    rows: [],
    waiting: [],
    format: 'mboxrd',
    backups: [],
    restoring: true,
    preparing: false,
    notice: '',
    importsAll: false,
    finished: { imported: 0, present: 0 },
  }
}

/** Brings message files into one account: reads them, has each reviewed by the server, and imports what was reviewed. */
export class ImportStore extends Store<ImportState> {
  readonly task = new Task()
  readonly #source: LiveSource
  readonly #api: MailImportMembers
  readonly #onChanged: () => void
  readonly #clock: Clock
  /** The rows of the import of all that are done with, well or not. */
  readonly #tried = new Set<string>()

  constructor(source: LiveSource & { mailImport: MailImportMembers }, onChanged: () => void, clock: Clock) {
    super(opening())
    this.#source = source
    this.#api = source.mailImport
    this.#onChanged = onChanged
    this.#clock = clock
    this.effect(
      () => [],
      () => {
        void this.#loadOptions()
        return () => this.task.cancel()
      },
    )
    this.effect(
      () => [this.state.resumesAt],
      (resumesAt) => this.#waitUntil(resumesAt),
    )
  }

  get source(): LiveSource {
    return this.#source
  }

  /** The import that the user wants to know more of; every change of it also reaches the rows. */
  take = (receipt: ImportReceipt): void => {
    const { options, rows } = this.state
    if (!options) return
    const known = options.items.some(({ id }) => id === receipt.id)
    const items = known
      ? options.items.map((item) => (item.id === receipt.id ? receipt : item))
      : [...options.items, receipt]
    this.set({ options: { ...options, items }, rows: withReceipt(rows, receipt) })
  }

  changed = (): void => this.#onChanged()

  reload = (): Promise<boolean> => this.#run('history', () => this.#history())

  choose(changes: Partial<ImportState['choices']>): void {
    const choices = { ...this.state.choices, ...changes }
    const folder = this.state.options?.folders.find(({ id }) => id === choices.mailboxId)
    this.set({ choices: { ...choices, seen: choices.seen && folder?.maySetSeen === true } })
  }

  /** Reads what the user chose. Anything wrong with one file, and none of them is added. */
  add(files: File[], format?: MboxFormat): Promise<boolean> {
    return this.#run('scan', async (stop, show) => {
      const { options } = this.state
      if (!options || files.length === 0) return
      try {
        const scans = await scanFiles(files, format, { ...options, chosen: this.#chosen(), signal: stop, show })
        if (scans) this.#enqueue(scans, options.uploadBytes)
        else this.set({ unread: files })
      } catch (error) {
        if (!stop.aborted) throw error
        this.set({ notice: 'Archive scan stopped. No messages from this selection were added.' })
      }
    })
  }

  /** Has files uploaded and reviewed: those without a review, and those whose upload is gone. */
  review = (wanted: 'all' | 'expired' = 'all'): Promise<boolean> => {
    const { rows } = this.state
    this.set({ resumesAt: undefined, importsAll: false })
    if (this.#isBlocked()) return Promise.resolve(false)
    return this.#run('review', async (stop, show) => {
      const uploadBytes = this.state.options?.uploadBytes ?? 0
      const now = Date.now()
      const chosen = rows.filter(
        (row) => isImportable(row.file, uploadBytes) && (row.receipt ? needsUpload(row, now) : wanted === 'all'),
      )
      const handled = new Set<string>()
      for (const [done, { key }] of chosen.entries()) {
        const row = this.#row(key)
        if (stop.aborted) return
        show({ done, total: chosen.length })
        if (!row || (row.receipt && handled.has(row.receipt.id))) continue
        const goesOn = await this.#review(row, stop)
        const id = this.#row(key)?.receipt?.id
        if (id) handled.add(id)
        if (!goesOn) return
      }
    })
  }

  /** Imports what was reviewed, message by message. An open outcome ends it. */
  importReviewed = (): Promise<boolean> =>
    this.#run('import', async (stop, show) => {
      const reviewed = this.reviewed()
      try {
        for (const [done, receipt] of reviewed.entries()) {
          show({ done, total: reviewed.length })
          if (stop.aborted || !(await this.#import(receipt))) return
        }
        this.set({ notice: this.#summary() })
      } finally {
        this.#onChanged()
      }
    })

  /** Reviews and imports all that was chosen, message by message. What needs attention stays in the batch. */
  importAll = (): Promise<boolean> => {
    this.#tried.clear()
    return this.#importAll()
  }

  #importAll(): Promise<boolean> {
    this.set({ resumesAt: undefined, importsAll: true })
    if (this.#isBlocked()) return Promise.resolve(false)
    return this.#run('import', async (stop, show) => {
      const left = () => this.state.rows.filter((row) => this.#isOpen(row) && !this.#tried.has(row.key))
      const total = this.#finished() + left().length + this.state.waiting.length
      try {
        for (let [row] = left(); row || (await this.#refill()); [row] = left()) {
          if (stop.aborted) return
          if (!row) continue
          if (!(await this.#bringIn(row, stop))) return
          this.#tried.add(row.key)
          show({ done: total - left().length - this.state.waiting.length, total })
        }
        this.set({ importsAll: false, notice: this.#summary() })
      } finally {
        this.#onChanged()
      }
    })
  }

  /** How many messages one confirmation would bring in, those included that are still to be reviewed. */
  remaining(): number {
    return this.state.rows.filter((row) => this.#isOpen(row)).length + this.state.waiting.length
  }

  /** The imports that can start. */
  reviewed(): ImportReceipt[] {
    const ready = this.state.rows.flatMap(({ receipt, needsReview }) => (receipt && !needsReview ? receipt : []))
    return [...new Map(ready.map((receipt) => [receipt.id, receipt])).values()].filter(
      ({ phase }) => phase === 'prepared',
    )
  }

  check = (id: string): Promise<boolean> =>
    this.#run('check', async () => {
      const receipt = await this.#api.check(id)
      this.take(receipt)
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
      if (receipt?.phase === 'prepared' && !isShared) await this.#api.cancel(receipt)
      if (upload) await this.#api.release(upload.uploadId)
      this.set({ rows: this.state.rows.filter((row) => row.key !== key) })
      await this.#history()
    })

  /** Drops a review that was not started, or a finished import, from the history. */
  drop = (receipt: ImportReceipt): Promise<boolean> =>
    this.#run('history', async () => {
      await (receipt.phase === 'prepared' ? this.#api.cancel(receipt) : this.#api.forget(receipt))
      await this.#history()
    })

  clearCompleted = (items: readonly ImportReceipt[]): Promise<boolean> =>
    this.#run('history', async (stop) => {
      for (const item of items)
        if (isSettled(item.phase) && !stop.aborted) await this.#api.forget(item).catch(unlessGone)
      await this.#history()
    })

  /** Goes on with the messages that waited for the batch before. False when there are none, or no room for them. */
  async #refill(): Promise<boolean> {
    const { options, waiting, rows } = this.state
    const kept = rows.filter(({ state }) => !isIn(state))
    const room = BATCH - kept.length
    if (waiting.length === 0 || room <= 0) return false
    const next = waiting.slice(0, room).map((file) => importRow(file, options?.uploadBytes ?? 0))
    const finished = { imported: this.#count('imported'), present: this.#count('present') }
    this.set({ rows: [...kept, ...next], waiting: waiting.slice(room), finished })
    await this.#history().catch(() => {})
    return true
  }

  #isBlocked(): boolean {
    const { rows, destinations, preparing, restoring } = this.state
    return preparing || (restoring && !destinations && rows.some(({ file }) => file.backup))
  }

  /** Whether a message can still be imported. One that was sent can only be looked for. */
  #isOpen({ file, receipt }: ImportRow): boolean {
    const { phase = 'prepared' } = receipt ?? {}
    return isImportable(file, this.state.options?.uploadBytes ?? 0) && phase === 'prepared'
  }

  #count(phase: 'imported' | 'present'): number {
    return this.state.finished[phase] + this.state.rows.filter(({ state }) => state === phase).length
  }

  #finished(): number {
    return this.#count('imported') + this.#count('present')
  }

  #summary(): string {
    const { rows, waiting } = this.state
    const attention = rows.filter(({ state }) => !isIn(state)).length
    const parts = [`${this.#count('imported').toLocaleString()} imported`]
    if (this.#count('present')) parts.push(`${this.#count('present').toLocaleString()} already present`)
    if (attention) parts.push(`${attention} not imported, see above`)
    if (waiting.length) parts.push(`${waiting.length.toLocaleString()} waiting until those are removed from the queue`)
    return `${parts.join(', ')}.`
  }

  /** Reviews a message where that is still to be done, and imports it. Tells whether the next one can follow. */
  async #bringIn(row: ImportRow, stop: AbortSignal): Promise<boolean> {
    const isReviewed = row.receipt && !needsUpload(row, Date.now())
    if (!isReviewed && !(await this.#review(row, stop))) return false
    const receipt = this.#row(row.key)?.receipt
    const isReady = receipt && !isSettled(receipt.phase) && !this.#row(row.key)?.needsReview
    return !isReady || (!stop.aborted && this.#import(receipt))
  }

  async #run(job: ImportJob, work: Parameters<Task['run']>[0]): Promise<boolean> {
    if (this.task.state.busy) return false
    this.set({ notice: '' })
    return this.task.run(work, FAILED, job)
  }

  async #loadOptions(): Promise<void> {
    await this.task.run(
      async (signal) => {
        const options = await this.#api.options(signal)
        signal.throwIfAborted()
        const usual =
          options.folders.find(({ role }) => role === 'inbox') ?? options.folders.find(({ role }) => role !== 'drafts')
        this.set({ options })
        this.choose({ mailboxId: usual?.id ?? '', seen: true })
      },
      FAILED,
      'options',
    )
  }

  async #history(): Promise<void> {
    const options = await this.#api.options()
    if (this.running) this.set({ options })
  }

  #chosen(): ImportMessageFile[] {
    return [...this.state.rows.map(({ file }) => file), ...this.state.waiting]
  }

  #enqueue(scans: FileScan[], uploadBytes: number): void {
    const { waiting, backups } = this.state
    // What an earlier import has brought in stands in the history.
    const rows = this.state.rows.filter(({ state }) => !isIn(state))
    const messages = [...waiting, ...scans.flatMap((scan) => scan.messages)]
    const room = Math.max(0, BATCH - rows.length)
    const added = scans.flatMap(({ name, backup }): SelectedBackup[] => (backup ? [{ index: backup, name }] : []))
    const ignored = scans.reduce((sum, scan) => sum + scan.ignored, 0)
    this.set({
      rows: [...rows, ...messages.slice(0, room).map((file) => importRow(file, uploadBytes))],
      waiting: messages.slice(room),
      finished: { imported: 0, present: 0 },
      unread: undefined,
      ...(added.length > 0 && { backups: [...backups, ...added], destinations: undefined }),
      ...(ignored > 0 && {
        notice: `${ignored} ZIP ${ignored === 1 ? 'entry was' : 'entries were'} not .eml message files (including folders). Only .eml messages were selected.`,
      }),
    })
  }

  #row(key: string): ImportRow | undefined {
    return this.state.rows.find((row) => row.key === key)
  }

  #update(isMeant: (row: ImportRow) => boolean, changes: Partial<ImportRow>): void {
    if (this.running) this.set({ rows: this.state.rows.map((row) => (isMeant(row) ? { ...row, ...changes } : row)) })
  }

  /** Tells whether the next file can follow. */
  async #review(row: ImportRow, stop: AbortSignal): Promise<boolean> {
    const { key, receipt } = row
    const isThis = (other: ImportRow) => other.key === key
    try {
      if (receipt) await this.#releaseUploads(receipt)
      const upload = (receipt ? undefined : row.upload) ?? (await this.#upload(row, stop))
      this.#update(isThis, { upload, state: 'reviewing', error: undefined })
      const { item, duplicate } = receipt
        ? await this.#api.renew({ id: receipt.id, revision: receipt.revision, uploadId: upload.uploadId }, stop)
        : await this.#api.review(this.#action(row, upload.uploadId), stop)
      const isTwin = !receipt && this.state.rows.some((other) => other.key !== key && other.receipt?.id === item.id)
      this.#update(isThis, { receipt: item, duplicate: duplicate || isTwin })
      // The bytes are the same: one fresh upload serves all rows that share a receipt.
      this.#update((other) => other.receipt?.id === item.id, { needsReview: false, ...(receipt && { upload }) })
      this.take(item)
      if (item.phase !== 'prepared') void this.#api.release(upload.uploadId).catch(() => {})
      return true
    } catch (error) {
      if (this.running) this.#reviewFailed(row, error, stop.aborted)
      return !stop.aborted && this.running && !this.#endsReview(error)
    }
  }

  async #upload({ key, file }: ImportRow, stop: AbortSignal): Promise<NonNullable<ImportRow['upload']>> {
    const isThis = (other: ImportRow) => other.key === key
    this.#update(isThis, { state: 'extracting', error: undefined })
    const bytes = await file.open(stop)
    this.#update(isThis, { state: 'uploading', loaded: 0 })
    const upload = await this.#api.upload(bytes, stop, (loaded) => this.#update(isThis, { loaded }))
    return { ...upload, since: Date.now() }
  }

  #action({ file }: ImportRow, uploadId: string): ImportReviewAction {
    const { restoring, destinations, choices } = this.state
    if (file.backup && restoring) return { uploadId, restore: restoreAction(file.backup, destinations) }
    return { uploadId, ...choices }
  }

  async #releaseUploads({ id }: ImportReceipt): Promise<void> {
    for (const { receipt, upload } of this.state.rows)
      if (receipt?.id === id && upload) await this.#api.release(upload.uploadId).catch(() => {})
    this.#update(({ receipt }) => receipt?.id === id, { upload: undefined, needsReview: true })
  }

  #reviewFailed({ key, receipt }: ImportRow, error: unknown, paused: boolean): void {
    const isExpired = hasCode(error, 'IMPORT_UPLOAD_EXPIRED')
    const message = errorMessage(error, FAILED)
    const isLater = this.#endOf(error) !== undefined
    if (receipt) {
      const state = isExpired || isLater ? 'expired' : 'error'
      const told = paused ? 'Refresh paused. The saved import attempt was not reset.' : message
      this.#update((other) => other.receipt?.id === receipt.id, { state, needsReview: true, error: told })
      return
    }
    const state = paused || isExpired || isLater ? 'selected' : 'error'
    const told = paused ? 'Paused. This message has not been imported.' : message
    this.#update((other) => other.key === key, {
      state,
      error: isLater ? undefined : told,
      ...(isExpired && { upload: undefined, loaded: 0 }),
    })
  }

  /** Some failures would meet every further file, too; a full mail server says when the review can go on. */
  #endsReview(error: unknown): boolean {
    const resumesAt = this.#endOf(error)
    if (resumesAt !== undefined) this.set({ resumesAt })
    return (
      resumesAt !== undefined ||
      isSessionExpired(error) ||
      hasCode(error, 'IMPORT_CHECK_CONTINUE') ||
      hasCode(error, 'IMPORT_HISTORY_FULL') ||
      (error instanceof ApiError && error.status === 429)
    )
  }

  /** When to go on after a failure that passes; undefined for any other. */
  #endOf(error: unknown): number | undefined {
    const passes = this.state.importsAll && error instanceof ApiError && PASSING.includes(error.code)
    return rateLimitEnd(error) ?? (passes ? Date.now() + PASSING_PAUSE : undefined)
  }

  /** Nothing runs meanwhile, so that what has been reviewed can be imported before its upload is gone. */
  #waitUntil(moment: number | undefined): (() => void) | undefined {
    if (moment === undefined) return undefined
    return this.#clock.after(Math.max(0, moment - Date.now()), () => {
      if (this.task.state.busy || this.state.preparing) this.set({ resumesAt: Date.now() + 1000 })
      else void (this.state.importsAll ? this.#importAll() : this.review())
    })
  }

  /** Looks for a message whose import has an open outcome. */
  async #settled(receipt: ImportReceipt): Promise<ImportReceipt> {
    let now = receipt
    for (const wait of LOOKS) {
      if (now.phase !== 'pending' || !this.running) break
      await new Promise<void>((resolve) => this.#clock.after(wait, resolve))
      now = await this.#api.check(receipt.id).catch(() => now)
    }
    return now
  }

  async #import(receipt: ImportReceipt): Promise<boolean> {
    const isMeant = (row: ImportRow) => row.receipt?.id === receipt.id
    const show = (state: RowState, changes: Partial<ImportRow> = {}) => this.#update(isMeant, { state, ...changes })
    show('importing')
    try {
      const done = await this.#settled(await this.#api.execute(receipt))
      const uploads = this.state.rows.filter(isMeant).flatMap(({ upload }) => upload ?? [])
      // An earlier import of the same bytes can stand in the way, and is told in its place.
      this.#update(isMeant, { receipt: done })
      this.take(done)
      if (isSettled(done.phase)) for (const { uploadId } of uploads) void this.#api.release(uploadId).catch(() => {})
      if (done.phase !== 'pending') return true
      this.set({ notice: 'An import is unconfirmed. Check its status before continuing.' })
      return false
    } catch (error) {
      const isRead = await this.#history().then(
        () => true,
        () => false,
      )
      const known = this.state.options?.items.find(({ id }) => id === receipt.id)
      const now = known && isRead ? await this.#settled(known) : known
      if (now) this.take(now)
      if (isSettled(now?.phase)) return true
      // Asked for again, an import that was sent only tells how it stands.
      if (this.state.importsAll && now?.phase !== 'pending') this.set({ resumesAt: this.#endOf(error) })
      // What one message meets need not stop the others, as long as it is known that it was not sent.
      const isItsOwn = isRead && now?.phase === 'prepared' && this.state.resumesAt === undefined
      if (now?.phase === 'prepared' && hasCode(error, 'IMPORT_UPLOAD_EXPIRED')) {
        const told = 'The temporary upload expired. Refresh reviews, then confirm the import again.'
        show('expired', { needsReview: true, error: told })
      } else
        show(now?.phase === 'prepared' ? 'ready' : (now?.phase ?? 'pending'), { error: errorMessage(error, FAILED) })
      return this.state.importsAll && isItsOwn && !isSessionExpired(error)
    }
  }
}

/** Older entries make room for new ones by themselves. */
function unlessGone(error: unknown): void {
  if (!hasCode(error, 'IMPORT_NOT_FOUND')) throw error
}

/** The message is in the account. */
function isIn(state: RowState): boolean {
  return state === 'imported' || state === 'present'
}

function hasCode(error: unknown, code: string): boolean {
  return error instanceof ApiError && error.code === code
}
