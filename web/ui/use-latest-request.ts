import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { errorMessage } from '../lib/error-message.ts'

type Request<Answer> = (signal: AbortSignal) => Promise<Answer>

interface Outcome<Answer> {
  data?: Answer
  busy: boolean
  error: string
}

interface LatestRequest<Answer> extends Outcome<Answer> {
  /** Cancels the request under way and sends this one. The last answer stays until the new one comes. */
  run(request: Request<Answer>): Promise<void>
  /** Sends the last request again. */
  retry(): Promise<void>
  cancel(): void
}

/** Keeps the answer to the latest request only: an answer that comes late, or to a page that has gone, changes nothing. */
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
