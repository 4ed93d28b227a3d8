import { useCallback, useEffect, useRef, useState } from 'react'
import { messageOf } from '../lib/message-of.ts'

export interface Task {
  busy: boolean
  /** What it works on, where the caller said so: the row of a list that shows it. */
  target: string
  /** Why the last work failed; empty when it did not. */
  error: string
  /** Does one thing at a time and tells whether it worked. Another one meanwhile does nothing. */
  run(work: (canceled: AbortSignal) => Promise<unknown>, otherwise: string, target?: string): Promise<boolean>
  /** Ends work that listens to its signal, without an error. So does leaving the page. */
  cancel(): void
  setError(error: string): void
}

/** Something that the user asked for and waits for: a save, a deletion, a download that is prepared. */
export function useTask(): Task {
  const running = useRef<AbortController>(null)
  const [target, setTarget] = useState<string>()
  const [error, setError] = useState('')

  const run = async (work: (canceled: AbortSignal) => Promise<unknown>, otherwise: string, on = '') => {
    if (running.current) return false
    const cancel = new AbortController()
    const { signal } = cancel
    running.current = cancel
    setTarget(on)
    setError('')
    try {
      await work(signal)
      return !signal.aborted
    } catch (failure) {
      if (!signal.aborted) setError(messageOf(failure, otherwise))
      return false
    } finally {
      running.current = null
      setTarget(undefined)
    }
  }
  const cancel = useCallback(() => running.current?.abort(), [])
  useEffect(() => cancel, [cancel])
  return { busy: target !== undefined, target: target ?? '', error, run, cancel, setError }
}
