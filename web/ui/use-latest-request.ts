import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { errorMessage } from '../lib/error-message.ts'

type Request<Answer> = (signal: AbortSignal) => Promise<Answer>

interface Outcome<Answer> {
  data?: Answer
  busy: boolean
  error: string
}

interface LatestRequest<Answer> extends Outcome<Answer> {
  /** Cancels the current request and sends a new one. The previous data stays until the response arrives. */
  run(request: Request<Answer>): Promise<void>
  /** Repeats the last request. */
  retry(): Promise<void>
  cancel(): void
}

/**
 * Keeps only the data of the latest request. Responses that arrive too late, or after the component was unmounted, are
 * ignored.
 */
export function useLatestRequest<Answer>(fallback: string): LatestRequest<Answer> {
  const [outcome, setOutcome] = useState<Outcome<Answer>>({ busy: false, error: '' })
  const latest = useRef<{ request: Request<Answer>; cancel: AbortController }>(null)

  const run = useCallback(
    async (request: Request<Answer>) => {
      latest.current?.cancel.abort()
      const cancel = new AbortController()
      latest.current = { request, cancel }
      setOutcome(({ data }) => ({ data, busy: true, error: '' }))
      try {
        const data = await request(cancel.signal)
        if (!cancel.signal.aborted) setOutcome({ data, busy: false, error: '' })
      } catch (failure) {
        if (cancel.signal.aborted) return
        const error = errorMessage(failure, fallback)
        setOutcome(({ data }) => ({ data, busy: false, error }))
      }
    },
    [fallback],
  )
  const retry = useCallback(async () => {
    if (latest.current) await run(latest.current.request)
  }, [run])
  const cancel = useCallback(() => {
    latest.current?.cancel.abort()
    setOutcome(({ data, error }) => ({ data, busy: false, error }))
  }, [])

  useEffect(() => () => latest.current?.cancel.abort(), [])
  return useMemo(() => ({ ...outcome, run, retry, cancel }), [outcome, run, retry, cancel])
}
