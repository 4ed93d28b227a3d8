import type { Clock } from '../lib/clock.ts'
import { Store } from '../lib/store.ts'
import type { Surroundings } from '../lib/surroundings.ts'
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
export interface Remedy {
  label: string
  run(): void
}

/** A failure with a way out of it. */
export class Remediable extends Error {
  readonly remedy: Remedy

  constructor(cause: Error, remedy: Remedy) {
    super(cause.message, { cause })
    this.remedy = remedy
  }
}

/** Something that goes on wrongly until somebody sees to it. */
export interface Advice extends Remedy {
  text: string
  /** The user wants it as it is. */
  refuse?(): void
}

interface NoticesState {
  notice: string
  anchor: NoticeAnchor
  /** Shown in place of a notice. */
  undo: Undo | null
  /** What failed; it stays until the user has seen it. */
  failure: string
  remedy: Remedy | null
  /** One after the other, when nothing has failed. */
  advice: Advice[]
}

const NOTICE_TIME = 3500
const UNDO_TIME = 20_000

/** The page's one short message: what was done, with the way back while there is one, or what failed. */
export class Notices extends Store<NoticesState> {
  readonly #clock: Clock
  #cancelNotice = () => {}

  constructor(changes: Changes, { clock }: Surroundings) {
    super({ notice: '', anchor: 'actions', undo: null, failure: '', remedy: null, advice: [] }, changes)
    this.#clock = clock
    // The offer to undo goes after a while in which it could be seen: not while a change runs or a failure is shown.
    this.effect(
      () => [this.state.undo, this.state.failure, changes.isBusy()],
      () => {
        const { undo, failure } = this.state
        const seen = undo && !failure && !changes.isBusy()
        return seen ? clock.after(UNDO_TIME, () => this.set({ undo: null })) : undefined
      },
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

  fail(failure: string, remedy: Remedy | null = null): void {
    this.set({ failure, remedy })
  }

  /** Stays until it is taken or dismissed. */
  advise(advice: Advice): void {
    this.set({ advice: [...this.state.advice, advice] })
  }

  dismiss(advice: Advice): void {
    this.set({ advice: this.state.advice.filter((other) => other !== advice) })
  }

  clearFailure = (): void => {
    if (this.state.failure) this.set({ failure: '' })
  }
}
