import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { DraftScope } from '../api/draft-scope.ts'
import type { LiveSource } from '../api/source.ts'
import type { Clock } from '../lib/clock.ts'
import { localTimeZone } from '../lib/local-date-time.ts'
import { Store } from '../lib/store.ts'
import type { UploadProgress } from '../lib/upload-sequentially.ts'
import type { ComposerDraft } from './composer-draft.ts'
import type { ImagePosition } from './editor/message-editor.ts'
import type { RichTextHandle } from './editor/RichTextEditor.tsx'
import { composerGeneration, IN_TAB_DRAFTS, type InTabDraft, type SendTime } from './in-tab-drafts.ts'
import type { ComposeIntent, Writing } from './writing.ts'

/** What may be missing from a message: its subject, or the files that its text mentions. */
export type MissingPart = 'subject' | 'attachment'

export interface ComposerState extends SendTime {
  /** The composer is open. */
  open: boolean
  title: string
  notice: string
  status: string
  error: string
  /**
   * The reason for an error when saving. Autosave stops until that is solved: "temporary" after a while, "invalid" with
   * any edit, "sender" once the sender changes, and "signedOut" after signing in again.
   */
  saveFailure: 'temporary' | 'invalid' | 'sender' | 'signedOut' | 'other' | null
  /** The text can be saved as a separate draft, because this one was changed elsewhere. */
  canCopy: boolean
  record: InTabDraft | null
  /** The draft is being opened or saved. */
  busy: boolean
  /** The last save was automatic, and not the end of an upload, for which people wait. */
  isAutosaved: boolean
  /** Close when everything is saved. */
  closing: boolean
  /** The message is being sent, or its send status is being checked. */
  sending: boolean
  /** The contacts account that the user chose for suggestions. */
  contactAccountId: string
  /** Seconds left to undo sending. */
  countdown: number | null
  /** The missing part that the user is asked about before sending. */
  prompt: MissingPart | null
  /** The last missing part that the user chose to send without, and the text that it was about. */
  confirmedMissing: { part: MissingPart; fingerprint: string } | null
  files: FileState
  /** The address that the original message was sent to, if it could become a sender. */
  suggestedSender: string
  /** Whether the images of the sender's signature are loading, or could not load. */
  signature: 'loading' | 'failed' | null
}

export interface FileState {
  /**
   * The running file operation: an upload, or the insertion of an image or a signature. There is only one at a time.
   */
  work: FileWork | null
  error: string
  /** Changes with each error, even if its text is the same. */
  errorCount: number
  /** Files that have not been uploaded yet. */
  queue: QueuedFile[]
}

export interface FileWork {
  status: string
  /** Undefined unless it is an upload. */
  progress?: UploadProgress
  cancel(): void
}

export interface QueuedFile {
  file: File
  /** Insert the file as an image in the formatted body. */
  inline: boolean
  /** Where to insert it. */
  position?: ImagePosition
}

const CLOSED: ComposerState = {
  open: false,
  title: '',
  notice: '',
  status: '',
  error: '',
  saveFailure: null,
  canCopy: false,
  record: null,
  busy: false,
  isAutosaved: false,
  closing: false,
  sending: false,
  contactAccountId: '',
  countdown: null,
  prompt: null,
  confirmedMissing: null,
  files: { work: null, error: '', errorCount: 0, queue: [] },
  suggestedSender: '',
  signature: null,
  sendLater: false,
  sendAt: '',
  timeZone: '',
}

/** The message that is being written. The modules beside this one load, change, save and send it. */
export class Composer extends Store<ComposerState> {
  readonly writing: Writing
  readonly clock: Clock
  /** The account that the message is written in. */
  scope: DraftScope = ''
  #generation = 0
  /** Aborted when the composer closes or opens another message. */
  signal = AbortSignal.abort()
  /** The files of the running upload. Those that are added are uploaded as well. */
  uploads: QueuedFile[] = []
  /** Cancels the wait for a mail server that accepts no more files for now. */
  uploadWait?: AbortController
  /** The editor of the formatted body, while it is mounted. */
  editor: RichTextHandle | null = null
  /** The fields of the message, while they are mounted. */
  readonly fields: {
    subject?: HTMLInputElement | null
    body?: HTMLTextAreaElement | null
    sendAt?: HTMLInputElement | null
  } = {}
  /**
   * Where to place the caret when the body has been mounted: after this number of characters or, if it is negative, at
   * the end of a block of the formatted text. -1 is the last block.
   */
  caret: number | null = null
  /**
   * The account that the message was moved from. Its copy of the text is deleted once the message has opened in this
   * one.
   */
  movedFrom: DraftScope | null = null
  /** Image files that don't need to be downloaded, by the image key or upload id of their attachment. */
  readonly localImages = new Map<string, Blob>()
  #cancelWork = () => {}
  #releasePage = () => {}

  constructor(writing: Writing) {
    super(CLOSED, writing)
    this.writing = writing
    this.clock = writing.workspace.environment.clock
    this.effect(
      () => [],
      () => () => this.end(),
    )
  }

  /** Where the caret is now, as described for `caret`. Null while the body isn't mounted. */
  get currentCaret(): number | null {
    return this.editor?.caret ?? this.fields.body?.selectionStart ?? null
  }

  /** The account that the message is written in. */
  get source(): LiveSource | undefined {
    return this.writing.source
  }

  get options(): WritingOptions | undefined {
    return this.writing.options
  }

  /** What the user wants to write. */
  get intent(): ComposeIntent {
    return this.writing.state.intent ?? {}
  }

  notify(text: string): void {
    this.writing.workspace.notices.notify(text)
  }

  /** The notice stays until the user dismisses it, even if they go on working. */
  warn(text: string): void {
    const { notices } = this.writing.workspace
    notices.clearError()
    notices.warn({ text })
  }

  /** Opens the composer for another message. */
  begin(state: Partial<ComposerState>): void {
    this.restart()
    this.scope = this.source?.draftScope ?? ''
    this.#generation = composerGeneration(this.scope)
    this.caret = null
    this.localImages.clear()
    const timeZone = localTimeZone()
    this.set({ ...CLOSED, open: true, timeZone, ...state })
  }

  /** Cancels all running work. */
  restart(): void {
    this.#cancelWork()
    const controller = new AbortController()
    this.signal = controller.signal
    this.#cancelWork = () => controller.abort()
  }

  end(): void {
    this.#cancelWork()
    // A sign-in that ends also ends the countdown. Afterwards, people have to see that the message was not sent.
    this.setHidden(false)
    this.movedFrom = null
    this.set(CLOSED)
  }

  /** Also stores the draft outside of the composer, so that a crash of the interface can't lose any text. */
  setRecord(record: InTabDraft, changes: Partial<ComposerState> = {}): void {
    const { sendLater, sendAt, timeZone } = this.state
    const sendTime = { sendLater, sendAt, timeZone }
    if (!this.#isSignedOut()) IN_TAB_DRAFTS.set(this.scope, { ...record, caret: this.currentCaret, sendTime })
    this.set({ ...changes, record })
  }

  changeDraft(patch: Partial<ComposerDraft>, changes?: Partial<ComposerState>): void {
    const { record } = this.state
    if (record) this.setRecord({ ...record, draft: { ...record.draft, ...patch } }, changes)
  }

  chooseSendTime(sendTime: Partial<SendTime>): void {
    this.set(sendTime)
    this.changeDraft({})
  }

  /** A change by the user. */
  edit(patch: Partial<ComposerDraft>): void {
    const { record, error, saveFailure } = this.state
    if (!record || isLocked(this.state)) return
    const solved =
      !saveFailure ||
      saveFailure === 'invalid' ||
      ('fromEmail' in patch && saveFailure === 'sender') ||
      (!record.save.request && changesFiles(record.draft, patch))
    this.changeDraft(patch, { prompt: null, status: 'Unsaved changes', error: solved ? '' : error })
  }

  focus(field: 'subject' | 'body'): void {
    if (field === 'body' && this.editor) this.editor.focus()
    else this.fields[field]?.focus()
  }

  /**
   * Awaits work for the current message. If the composer has moved on to another message or the mailbox was signed out
   * in the meantime, the returned promise never settles, so the caller doesn't continue.
   */
  async whileOpen<T>(work: Promise<T>): Promise<T> {
    const { signal } = this
    const draftId = this.state.record?.draft.draftId
    const isStale = () => signal.aborted || this.#isSignedOut() || draftId !== this.state.record?.draft.draftId
    try {
      return await work
    } finally {
      if (isStale()) await new Promise(() => {})
    }
  }

  /**
   * Hides the composer while its message is being sent, so that the page can be used. The browser then asks before the
   * page is closed.
   */
  setHidden(isHidden: boolean): void {
    this.#releasePage()
    this.#releasePage = isHidden ? this.writing.workspace.environment.addUnsavedWork() : () => {}
    if (isHidden !== this.writing.state.isHidden) this.writing.set({ isHidden })
  }

  /** Resolves when the state meets the condition, or when the composer closes and thereby meets it. */
  async until(condition: (state: ComposerState) => boolean): Promise<void> {
    if (condition(this.state)) return
    const { promise, resolve } = Promise.withResolvers<void>()
    const unsubscribe = this.subscribe(() => condition(this.state) && resolve())
    await promise
    unsubscribe()
  }

  /**
   * Waits for a running save. People often press a button while autosave is running: the click must not be ignored, and
   * a button that is disabled for a moment would lose the focus.
   */
  async waitForSave(): Promise<void> {
    if (this.state.busy) await this.whileOpen(this.until(({ busy }) => !busy))
  }

  #isSignedOut(): boolean {
    return this.#generation !== composerGeneration(this.scope)
  }
}

/** Whether the attachments differ. The formatted editor passes them with every change of the text. */
function changesFiles({ attachments }: ComposerDraft, patch: Partial<ComposerDraft>): boolean {
  return 'attachments' in patch && JSON.stringify(patch.attachments) !== JSON.stringify(attachments)
}

/** Whether the message may not be edited, because it is being sent or may have been sent. */
export function isLocked({ record, sending }: ComposerState): boolean {
  return sending || record?.draft.submissionPending === true
}
