import type { Environment } from '../lib/environment.ts'

interface PollOptions {
  environment: Environment
  /** A text that changes whenever something of what is shown may have changed. */
  readState(signal: AbortSignal): Promise<string>
  /** The text that belongs to what is shown. */
  currentState(): string | undefined
  /** Told each time that the server has answered. */
  onResponse?(): void
  /** Brings it up to date. False when that has to be done again. */
  refresh(signal: AbortSignal): Promise<boolean>
  /** Whether something was changed here since this was asked last, which explains why the state is another one. */
  hasOwnChange(): boolean
  /** Told when the server has not answered for a while, with the moment since when, and null when it does again. */
  onConnectionChange?(since: number | null): void
}

const VISIBLE_INTERVAL = 10_000
const HIDDEN_INTERVAL = 60_000
/** One lost answer is no outage. */
const LOST_AFTER = 3

/**
 * Asks now and then, and when the user or the network comes back, whether something changed on the server, and only then
 * for what is shown. `check` asks at once.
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
  const ended = new AbortController()
  let again = false
  let checking = false
  let failures = 0
  let failingSince = 0
  let cancelNext = () => {}

  const plan = () => {
    cancelNext = environment.clock.after(environment.isVisible() ? VISIBLE_INTERVAL : HIDDEN_INTERVAL, check)
  }
  const check = async () => {
    if (checking) return
    checking = true
    cancelNext()
    try {
      const now = await readState(ended.signal)
      onResponse?.()
      if (failures >= LOST_AFTER) onConnectionChange?.(null)
      failures = 0
      const isNew = now !== currentState()
      // Some servers tell of something new a moment before their lists have it, so what others change is looked at twice.
      const isForeign = !hasOwnChange() && isNew
      // A change that could not be taken yet is one for the next check.
      if ((isNew || again) && (await refresh(ended.signal))) again = isForeign
    } catch {
      // The next check asks again.
      if (failures === 0) failingSince = Date.now()
      failures++
      if (failures === LOST_AFTER && !ended.signal.aborted) onConnectionChange?.(failingSince)
    }
    checking = false
    if (!ended.signal.aborted) plan()
  }
  const stopListening = environment.onReturn(check)
  plan()
  return {
    check,
    stop() {
      ended.abort()
      cancelNext()
      stopListening()
    },
  }
}
