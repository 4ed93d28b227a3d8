import { useEffect, useEffectEvent } from 'react'
import { ApiError } from '../api/request.ts'
import { pageEnvironment } from '../lib/environment.ts'

/** Calls `retry` as soon as there is a connection again, if something has failed without one. */
export function useRetryOnReturn(failure: unknown, retry: () => void): void {
  const isInterrupted = failure instanceof ApiError && failure.code === 'CONNECTION_FAILED'
  // The effect ends slightly after a failure was replaced by another one.
  const onReturn = useEffectEvent(() => isInterrupted && retry())
  useEffect(() => (isInterrupted ? pageEnvironment.onReturn(() => onReturn()) : undefined), [isInterrupted])
}
