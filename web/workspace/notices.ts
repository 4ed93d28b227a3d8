import type { Clock } from '../lib/clock.ts'
import type { Environment } from '../lib/environment.ts'
import { Store } from '../lib/store.ts'
import type { Changes } from './changes.ts'

/** The part of the screen that a notice belongs to. */
export type NoticeAnchor = 'actions' | 'nav' | 'list'

export interface Undo {
  /** What was done. */
  text: string
  /** Takes it back, and tells how that went. */
  run(): Promise<void>
}

/** What the user can do about something. */
export interface Fix {
  label: string
  run(): void
}

/** A failure with a way out of it. */
export class FixableError extends Error {
  readonly fix: Fix

  constructor(cause: Error, remedy: Fix) {
    super(cause.message, { cause })
    this.fix = remedy
  }
}

/** Something that goes on wrongly until somebody sees to it. */
export interface Warning extends Fix {
  text: string
  /** The user wants it as it is. */
  ignore?(): void
}

interface NoticesState {
  notice: string
  anchor: NoticeAnchor
  /** Shown in place of a notice. */
  undo: Undo | null
  /** What failed; it stays until the user has seen it. */
  failure: string
  fix: Fix | null
  /** One after the other, when nothing has failed. */
  warnings: Warning[]
}

const NOTICE_TIME = 3500
const UNDO_TIME = 20_000

/** The page's one short message: what was done, with the way back while there is one, or what failed. */
export class Notices extends Store<NoticesState> {
  readonly #clock: Clock
  #cancelNotice = () => {}

  constructor(changes: Changes, { clock }: Environment) {
    super({ notice: '', anchor: 'actions', undo: null, failure: '', fix: null, warnings: [] }, changes)
    this.#clock = clock
    // The offer to undo goes after a while in which it could be seen: not while a change runs or a failure is shown.
    this.effect(
      () => [this.state.undo, this.state.failure, changes.isBusy()],
      (undo, failure, isBusy) =>
        undo && !failure && !isBusy ? clock.after(UNDO_TIME, () => this.set({ undo: null })) : undefined,
    )
  }

  notify = (notice: string, anchor: NoticeAnchor = 'actions'): void => {
    this.#cancelNotice()
    this.#cancelNotice = this.#clock.after(NOTICE_TIME, () => this.set({ notice: '' }))
    this.set({ notice, anchor, undo: null })
  }

  offerUndo(undo: Undo, anchor: NoticeAnchor = 'actions'): void {
    this.set({ undo, anchor, notice: '' })
  }

  fail(failure: string, fix: Fix | null = null): void {
    this.set({ failure, fix })
  }

  /** Stays until it is taken or dismissed. */
  warn(advice: Warning): void {
    this.set({ warnings: [...this.state.warnings, advice] })
  }

  dismiss(advice: Warning): void {
    this.set({ warnings: this.state.warnings.filter((other) => other !== advice) })
  }

  clearFailure = (): void => {
    if (this.state.failure) this.set({ failure: '' })
  }
}
