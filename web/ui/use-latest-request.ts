import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { errorMessage } from '../lib/error-message.ts'
import { useRetryOnReturn } from './use-retry-on-return.ts'

type Request<Answer> = (signal: AbortSignal) => Promise<Answer>

interface Outcome<Answer> {
  data?: Answer
  busy: boolean
  failure?: unknown
}

interface LatestRequest<Answer> {
  data?: Answer
  busy: boolean
  error: string
  /** Cancels the current request and sends a new one. The previous data stays until the response arrives. */
  run(request: Request<Answer>): Promise<void>
  /** Repeats the last request. */
  retry(): Promise<void>
  cancel(): void
}

/**
 * Keeps only the data of the latest request. Responses that arrive too late, or after the component was unmounted, are
 * ignored. A request that fails without a connection is repeated as soon as there is one again.
 */
export function useLatestRequest<Answer>(fallback: string): LatestRequest<Answer> {
  const [outcome, setOutcome] = useState<Outcome<Answer>>({ busy: false })
  const latest = useRef<{ request: Request<Answer>; cancel: AbortController }>(null)

  const run = useCallback(async (request: Request<Answer>) => {
    latest.current?.cancel.abort()
    const cancel = new AbortController()
    latest.current = { request, cancel }
    setOutcome(({ data }) => ({ data, busy: true }))
    try {
      const data = await request(cancel.signal)
      if (!cancel.signal.aborted) setOutcome({ data, busy: false })
    } catch (failure) {
      if (!cancel.signal.aborted) setOutcome(({ data }) => ({ data, busy: false, failure }))
    }
  }, [])
  const retry = useCallback(async () => {
    if (latest.current) await run(latest.current.request)
  }, [run])
  const cancel = useCallback(() => {
    latest.current?.cancel.abort()
    setOutcome((current) => ({ ...current, busy: false }))
  }, [])
  const { data, busy, failure } = outcome
  useRetryOnReturn(failure, retry)

  useEffect(() => () => latest.current?.cancel.abort(), [])
  const error = failure === undefined ? '' : errorMessage(failure, fallback)
  return useMemo(() => ({ data, busy, error, run, retry, cancel }), [data, busy, error, run, retry, cancel])
}
