import { errorMessage } from './error-message.ts'
import { Store } from './store.ts'

/** The completed part of a task, in bytes or items. */
export interface Progress {
  done: number
  total: number
}

export interface TaskState {
  busy: boolean
  /** The current or last target, if the caller named one: the list row that shows the progress. */
  target: string
  progress?: Progress
  /** The task stops after the current step. */
  pausing: boolean
  /** The error message of the last run, or empty if it succeeded. */
  error: string
}

/**
 * Work with many steps checks `signal.aborted` between them, so that it can be paused, and passes the signal to steps
 * that can be interrupted.
 */
type Work = (signal: AbortSignal, setProgress: (progress: Progress) => void) => Promise<unknown>

const IDLE = { busy: false, progress: undefined, pausing: false }

/** An action that the user waits for, such as saving, preparing a download or a long import. It runs one at a time. */
export class Task extends Store<TaskState> {
  #running: AbortController | undefined

  constructor(error = '') {
    super({ ...IDLE, target: '', error })
  }

  /** Returns whether the work succeeded. Does nothing and returns false while something else runs. */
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

  /** Stops after the current step, or earlier if that step listens to its signal. */
  pause = (): void => {
    if (!this.#running) return
    this.set({ pausing: true })
    this.#running.abort()
  }

  /** Ends the current run immediately and ignores its result. Only for work that can be interrupted at any point. */
  cancel = (): void => {
    const running = this.#running
    this.#running = undefined
    running?.abort()
    this.set(IDLE)
  }

  setError = (error: string): void => this.set({ error })
}
