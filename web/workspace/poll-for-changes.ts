import type { Environment } from '../lib/environment.ts'

interface PollOptions {
  environment: Environment
  /** Returns a text that changes whenever the displayed data may have changed on the server. */
  readState(signal: AbortSignal): Promise<string>
  /** Returns the state that the displayed data was loaded with. */
  currentState(): string | undefined
  /** Called after each response of the server. */
  onResponse?(): void
  /** Updates the displayed data. Returns false if it has to be repeated. */
  refresh(signal: AbortSignal): Promise<boolean>
  /** Whether this page has changed anything since the last call. That explains a different state. */
  hasOwnChange(): boolean
  /**
   * Called with the start time of an outage when the server hasn't responded for a while, and with null when it
   * responds again.
   */
  onConnectionChange?(since: number | null): void
}

const VISIBLE_INTERVAL_MS = 10_000
const HIDDEN_INTERVAL_MS = 60_000
/** A single failed request doesn't count as an outage. */
const FAILURES_UNTIL_OUTAGE = 3

/**
 * Checks for changes on the server at regular intervals, and when the user or the network comes back. The data itself
 * is only loaded if something has changed. `check` checks immediately.
 */
export function pollForChanges({
  environment,
  readState,
  currentState,
  onResponse,
  refresh,
  hasOwnChange,
  onConnectionChange,
}: PollOptions): {
  check(): void
  stop(): void
} {
  const controller = new AbortController()
  let checkAgain = false
  let isChecking = false
  let failures = 0
  let failingSince = 0
  let cancelNext = () => {}

  const scheduleNext = () => {
    cancelNext = environment.clock.after(environment.isVisible() ? VISIBLE_INTERVAL_MS : HIDDEN_INTERVAL_MS, check)
  }
  const check = async () => {
    if (isChecking) return
    isChecking = true
    cancelNext()
    try {
      const state = await readState(controller.signal)
      onResponse?.()
      if (failures >= FAILURES_UNTIL_OUTAGE) onConnectionChange?.(null)
      failures = 0
      const hasChanged = state !== currentState()
      // Some servers report a change slightly before their lists include it. So changes by others are loaded a second
      // time at the next check.
      const isChangedElsewhere = !hasOwnChange() && hasChanged
      // If refreshing isn't possible now, the next check tries again.
      if ((hasChanged || checkAgain) && (await refresh(controller.signal))) checkAgain = isChangedElsewhere
    } catch {
      // The next check tries again.
      if (failures === 0) failingSince = Date.now()
      failures++
      if (failures === FAILURES_UNTIL_OUTAGE && !controller.signal.aborted) onConnectionChange?.(failingSince)
    }
    isChecking = false
    if (!controller.signal.aborted) scheduleNext()
  }
  const stopListening = environment.onReturn(check)
  scheduleNext()
  return {
    check,
    stop() {
      controller.abort()
      cancelNext()
      stopListening()
    },
  }
}
