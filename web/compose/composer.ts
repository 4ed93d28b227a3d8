import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { DraftScope } from '../api/draft-scope.ts'
import type { LiveSource } from '../api/source.ts'
import type { Clock } from '../lib/clock.ts'
import { ownTimeZone } from '../lib/local-date-time.ts'
import { Store } from '../lib/store.ts'
import type { UploadProgress } from '../lib/upload-in-turn.ts'
import type { ComposerDraft } from './composer-draft.ts'
import type { RichTextHandle } from './editor/RichTextEditor.tsx'
import { composerGeneration, IN_TAB_DRAFTS, type InTabDraft } from './in-tab-drafts.ts'
import type { Opening, Writing } from './writing.ts'

/** What a message usually has: a subject, and the files that its text speaks of. */
export type Lack = 'subject' | 'attachment'

export interface ComposerState {
  /** The dialog is on the screen. */
  open: boolean
  title: string
  notice: string
  status: string
  error: string
  /**
   * The error is one of saving: nothing is saved by itself until it is solved, or has had time to pass. What was written
   * is "unfit" until it changes.
   */
  saveFailed: 'refused' | 'unfit' | 'passing' | null
  /** The draft was changed elsewhere; this text can go on as a draft of its own. */
  canCopy: boolean
  record: InTabDraft | null
  /** The draft opens, or is being saved. */
  busy: boolean
  /** Close as soon as everything is saved. */
  closing: boolean
  /** The message is on its way out, or its status is being asked for. */
  sending: boolean
  /** The focus is where addresses are typed. */
  addressing: boolean
  /** Whose contacts are suggested, where the user chose them. */
  contactAccountId: string
  /** Seconds left to take the message back. */
  countdown: number | null
  /** What the user should think about before the message leaves. */
  prompt: Lack | null
  /** The last question that was answered with "send without", and the text that it was about. */
  accepted: { lack: Lack; fingerprint: string } | null
  files: FileState
  /** The message came to this address, which is no sender yet. */
  suggestedSender: string
  /** The images of the sender's signature are being attached, or could not be. */
  signature: 'loading' | 'failed' | null
  sendLater: boolean
  /** The value of a local date and time field. */
  sendAt: string
  timeZone: string
}

export interface FileState {
  /** One piece of file work runs at a time: an upload, or what puts an image or a signature into the message. */
  work: FileWork | null
  error: string
  /** Chosen and not yet uploaded. */
  queue: QueuedFile[]
}

export interface FileWork {
  status: string
  progress?: UploadProgress
  cancel(): void
}

export interface QueuedFile {
  file: File
  /** It belongs into the formatted body. */
  place: boolean
}

const CLOSED: ComposerState = {
  open: false,
  title: '',
  notice: '',
  status: '',
  error: '',
  saveFailed: null,
  canCopy: false,
  record: null,
  busy: false,
  closing: false,
  sending: false,
  addressing: false,
  contactAccountId: '',
  countdown: null,
  prompt: null,
  accepted: null,
  files: { work: null, error: '', queue: [] },
  suggestedSender: '',
  signature: null,
  sendLater: false,
  sendAt: '',
  timeZone: '',
}

/** Goes when that field changes. */
const UNFINISHED_SENDER = 'Finish the sender'

/** The one message that is being written. The dialog draws it; what happens to it stands in the modules beside this one. */
export class Composer extends Store<ComposerState> {
  readonly writing: Writing
  readonly clock: Clock
  /** The account that the message is written in. */
  scope: DraftScope = ''
  #generation = 0
  /** Ends when the composer closes or opens on something else. */
  opening = AbortSignal.abort()
  /** Ends the time to think again after "Send". */
  thinking = new AbortController()
  /** Ends the wait for a mail server that takes no more files for now. */
  uploadWait?: AbortController
  /** The editor of a formatted body, while it is shown. */
  editor: RichTextHandle | null = null
  /** The fields of a plain message, while they are shown. */
  readonly fields: { subject?: HTMLInputElement | null; body?: HTMLTextAreaElement | null } = {}
  /** Where an answer goes on in the body, once that is shown. */
  caret: number | null = null
  /** The account that the message comes from: the text stays there until it has arrived in this one. */
  movedFrom: DraftScope | null = null
  /** Image files that the page still has, by the key or the upload of their attachment. */
  readonly localImages = new Map<string, File>()
  #end = () => {}
  #release = () => {}

  constructor(writing: Writing) {
    super(CLOSED)
    this.writing = writing
    this.clock = writing.workspace.surroundings.clock
  }

  /** The account that the message is written in. */
  get source(): LiveSource | undefined {
    return this.writing.source
  }

  get options(): WritingOptions | undefined {
    return this.writing.options
  }

  /** What it was opened on. */
  get opened(): Opening {
    return this.writing.state.opening ?? {}
  }

  notify(text: string): void {
    this.writing.workspace.notices.notify(text)
  }

  /** Stays until the user has seen it. */
  tellFailure(text: string): void {
    this.writing.workspace.notices.fail(text)
  }

  /** Opens on another message. */
  begin(state: Partial<ComposerState>): void {
    this.restart()
    this.scope = this.source?.draftScope ?? ''
    this.#generation = composerGeneration(this.scope)
    this.caret = null
    this.localImages.clear()
    const timeZone = ownTimeZone()
    this.set({ ...CLOSED, open: true, timeZone, ...state })
  }

  /** What still runs no longer reaches the composer. */
  restart(): void {
    this.#end()
    const opening = new AbortController()
    this.opening = opening.signal
    this.#end = () => opening.abort()
  }

  end(): void {
    this.#end()
    this.#release()
    this.movedFrom = null
    this.set(CLOSED)
  }

  /** Every change is kept for the account at once, so that no failure of the page's parts can lose text. */
  keep(record: InTabDraft, changes: Partial<ComposerState> = {}): void {
    if (!this.#isSignedOut()) IN_TAB_DRAFTS.set(this.scope, record)
    this.set({ ...changes, record })
  }

  changeDraft(patch: Partial<ComposerDraft>, changes?: Partial<ComposerState>): void {
    const { record } = this.state
    if (record) this.keep({ ...record, draft: { ...record.draft, ...patch } }, changes)
  }

  /** A change by the user. */
  edit(patch: Partial<ComposerDraft>): void {
    const { record, error, saveFailed } = this.state
    if (!record || isLocked(this.state)) return
    const solved =
      !saveFailed ||
      saveFailed === 'unfit' ||
      ('fromEmail' in patch && error.startsWith(UNFINISHED_SENDER)) ||
      (!record.save.request && changesFiles(record.draft, patch))
    this.changeDraft(patch, { prompt: null, status: 'Unsaved changes', error: solved ? '' : error })
  }

  focus(field: 'subject' | 'body'): void {
    if (field === 'body' && this.editor) this.editor.focus()
    else this.fields[field]?.focus()
  }

  /**
   * The outcome of something that takes time. When it comes after the composer went on to another message, or after its
   * mailbox was signed out, it never arrives: nothing that waits for it goes on.
   */
  async outcome<T>(work: Promise<T>): Promise<T> {
    const { opening } = this
    const draftId = this.state.record?.draft.draftId
    const isLate = () => opening.aborted || this.#isSignedOut() || draftId !== this.state.record?.draft.draftId
    try {
      return await work
    } finally {
      if (isLate()) await new Promise(() => {})
    }
  }

  /** Whether the message, which is about to leave, gives the page free. The browser then asks before that is left. */
  setAside(aside: boolean): void {
    this.#release()
    this.#release = aside ? this.writing.workspace.surroundings.holdWork() : () => {}
    if (aside !== this.writing.state.aside) this.writing.set({ aside })
  }

  /** Resolves when the state is so, also when it is so because the composer has closed. */
  async until(holds: (state: ComposerState) => boolean): Promise<void> {
    if (holds(this.state)) return
    const { promise, resolve } = Promise.withResolvers<void>()
    const stop = this.subscribe(() => holds(this.state) && resolve())
    await promise
    stop()
  }

  /**
   * Waits for the save that may be running. Whoever stops typing to press something mostly does so during one, and must
   * neither be refused for it nor lose the focus to a button that is disabled for a moment.
   */
  async endOfSave(): Promise<void> {
    if (this.state.busy) await this.outcome(this.until(({ busy }) => !busy))
  }

  #isSignedOut(): boolean {
    return this.#generation !== composerGeneration(this.scope)
  }
}

/** The formatted editor names the files with every change of the text. */
function changesFiles({ attachments }: ComposerDraft, patch: Partial<ComposerDraft>): boolean {
  return 'attachments' in patch && JSON.stringify(patch.attachments) !== JSON.stringify(attachments)
}

/** Nothing of the message may change: it is leaving, or may have left. */
export function isLocked({ record, sending }: ComposerState): boolean {
  return sending || record?.draft.submissionPending === true
}
