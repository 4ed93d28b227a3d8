import { useRef, useState } from 'react'
import { messageOf } from '../lib/message-of.ts'

export interface Saving {
  busy: boolean
  /** Why the last save failed; empty when it did not. */
  error: string
  /** Runs one save at a time and tells whether it worked. Another one meanwhile does nothing. */
  save(run: () => Promise<void>, otherwise: string): Promise<boolean>
  setError(error: string): void
}

/** What a form needs to know while it saves. */
export function useSaving(): Saving {
  const running = useRef(false)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')

  const save = async (run: () => Promise<void>, otherwise: string) => {
    if (running.current) return false
    running.current = true
    setBusy(true)
    setError('')
    try {
      await run()
      return true
    } catch (failure) {
      setError(messageOf(failure, otherwise))
      return false
    } finally {
      running.current = false
      setBusy(false)
    }
  }
  return { busy, error, save, setError }
}
