import { errorMessage } from './error-message.ts'
import { Store } from './store.ts'

/** How much is done of how much: bytes, or things of a list. */
export interface Progress {
  done: number
  total: number
}

export interface TaskState {
  busy: boolean
  /** What it works on, or did last, where the caller names it: the row of a list that shows it. */
  target: string
  progress?: Progress
  /** It ends when the present step has. */
  pausing: boolean
  /** Why the last work failed; empty when it did not. */
  error: string
}

/**
 * Work of many steps reads `stop.aborted` between them, so that it can pause, and hands the signal to those steps that
 * may be broken off in the middle.
 */
type Work = (stop: AbortSignal, show: (progress: Progress) => void) => Promise<unknown>

const IDLE = { busy: false, progress: undefined, pausing: false }

/** What the user asked for and waits for, one thing at a time: a save, a download that is prepared, a long import. */
export class Task extends Store<TaskState> {
  #running: AbortController | undefined

  constructor(error = '') {
    super({ ...IDLE, target: '', error })
  }

  /** Tells whether it worked. Does nothing while something else runs. */
  run = async (work: Work, fallbackError: string, target = ''): Promise<boolean> => {
    if (this.#running) return false
    const running = new AbortController()
    const { signal } = running
    this.#running = running
    this.set({ busy: true, target, error: '' })
    const finish = (changes: Partial<TaskState>) => {
      if (this.#running !== running) return false
      this.#running = undefined
      this.set({ ...IDLE, ...changes })
      return true
    }
    try {
      await work(signal, (progress) => this.#running === running && this.set({ progress }))
      return finish({})
    } catch (error) {
      finish(signal.aborted ? {} : { error: errorMessage(error, fallbackError) })
      return false
    }
  }

  /** Lets the present step end, unless that listens to its signal, and begins no further one. */
  pause = (): void => {
    if (!this.#running) return
    this.set({ pausing: true })
    this.#running.abort()
  }

  /** Drops what runs: nothing that still comes of it is shown. For work that may be broken off anywhere. */
  cancel = (): void => {
    const running = this.#running
    this.#running = undefined
    running?.abort()
    this.set(IDLE)
  }

  setError = (error: string): void => this.set({ error })
}
