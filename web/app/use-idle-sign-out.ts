/*
 * Runs an idle watch while it is enabled and the stored number of minutes isn't zero, and hands
 * its countdown to the calling component. A changed preference reaches the effect as new minutes,
 * which stops the old watch and starts another.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { onPreferenceChange } from '../ui/stored-preference.ts'
import { IDLE_MINUTES_KEY, IDLE_SIGNOUT_CHANGED, type IdleWatch, readIdleMinutes, watchIdle } from './idle-sign-out.ts'

interface IdleSignOut {
  /** The remaining seconds, or null while there is no warning. */
  warning: number | null
  stay(): void
}

export function useIdleSignOut(enabled: boolean, onExpiry: () => void): IdleSignOut {
  const minutes = useIdleMinutes()
  const [warning, setWarning] = useState<number | null>(null)
  const watch = useRef<IdleWatch>(undefined)
  // The effect event calls the latest `onExpiry`, so a callback that is new on each render doesn't
  // restart the watch.
  const expire = useEffectEvent(onExpiry)

  useEffect(() => {
    if (!enabled || !minutes) return
    watch.current = watchIdle(minutes, setWarning, () => expire())
    return () => watch.current?.stop()
  }, [enabled, minutes])

  return { warning, stay: useCallback(() => watch.current?.stay(), []) }
}

export function useIdleMinutes(): number {
  return useSyncExternalStore(subscribeToIdleMinutes, readIdleMinutes)
}

function subscribeToIdleMinutes(listener: () => void): () => void {
  return onPreferenceChange(IDLE_SIGNOUT_CHANGED, IDLE_MINUTES_KEY, listener)
}
