import type { Clock } from '../lib/clock.ts'
import type { Environment } from '../lib/environment.ts'
import { Store } from '../lib/store.ts'
import type { Changes } from './changes.ts'

/** Where the notice is shown. */
export type NoticeAnchor = 'actions' | 'nav' | 'list'

export interface Undo {
  /** The text that describes the completed action. */
  text: string
  /** Undoes the action and shows the result. */
  run(): Promise<void>
}

/** A button that solves the problem. */
export interface Fix {
  label: string
  run(): void
}

/** An error that the user can fix with a button. */
export class FixableError extends Error {
  readonly fix: Fix

  constructor(cause: Error, fix: Fix) {
    super(cause.message, { cause })
    this.fix = fix
  }
}

/** A lasting problem that the user should know about, with a button if there is a solution. */
export interface Warning extends Partial<Fix> {
  text: string
  /** Called when the user doesn't want to change it. */
  ignore?(): void
}

interface NoticesState {
  notice: string
  anchor: NoticeAnchor
  /** Shown instead of a notice. */
  undo: Undo | null
  /** The number of notices so far. */
  count: number
  /** The error message. It stays until the user dismisses it or does something else. */
  error: string
  fix: Fix | null
  /** Shown one after another, the newest first, while there is no error. */
  warnings: Warning[]
}

const NOTICE_DURATION_MS = 3500
const UNDO_DURATION_MS = 20_000

/** The short message at the edge of the page: what was done, with an undo button, or what failed. */
export class Notices extends Store<NoticesState> {
  readonly #clock: Clock
  #cancelNotice = () => {}

  constructor(changes: Changes, { clock }: Environment) {
    super({ notice: '', anchor: 'actions', undo: null, count: 0, error: '', fix: null, warnings: [] }, changes)
    this.#clock = clock
    // The undo button disappears after a while. Time only counts while it is visible: not while a change is running or
    // an error is shown.
    this.effect(
      () => [this.state.undo, this.state.error, changes.isBusy()],
      (undo, error, isBusy) =>
        undo && !error && !isBusy ? clock.after(UNDO_DURATION_MS, () => this.set({ undo: null })) : undefined,
    )
  }

  /** Also removes an earlier error, which would hide the notice and look like the result of this action. */
  notify = (notice: string, anchor: NoticeAnchor = 'actions'): void => {
    this.#cancelNotice()
    this.#cancelNotice = this.#clock.after(NOTICE_DURATION_MS, () => this.set({ notice: '' }))
    this.set({ notice, anchor, undo: null, count: this.state.count + 1, error: '' })
  }

  offerUndo(undo: Undo, anchor: NoticeAnchor = 'actions'): void {
    this.set({ undo, anchor, notice: '', count: this.state.count + 1 })
  }

  showError(error: string, fix: Fix | null = null): void {
    this.set({ error, fix })
  }

  /** Shows a warning until the user fixes or dismisses it. */
  warn(warning: Warning): void {
    this.set({ warnings: [warning, ...this.state.warnings] })
  }

  dismiss(warning: Warning): void {
    this.set({ warnings: this.state.warnings.filter((other) => other !== warning) })
  }

  clearError = (): void => {
    if (this.state.error) this.set({ error: '' })
  }
}
