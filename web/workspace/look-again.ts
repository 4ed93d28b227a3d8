import type { Surroundings } from '../lib/surroundings.ts'

interface Watched {
  surroundings: Surroundings
  /** A text that changes whenever something of what is shown may have changed. */
  state(signal: AbortSignal): Promise<string>
  /** The text that belongs to what is shown. */
  shown(): string | undefined
  /** Told each time that the server has answered. */
  answered?(): void
  /** Brings it up to date. False when that has to be done again. */
  look(signal: AbortSignal): Promise<boolean>
  /** Whether something was changed here since this was asked last, which explains why the state is another one. */
  isOwn(): boolean
  /** Told when the server has not answered for a while, with the moment since when, and null when it does again. */
  lost?(since: number | null): void
}

const VISIBLE_INTERVAL = 10_000
const HIDDEN_INTERVAL = 60_000
/** One lost answer is no outage. */
const LOST_AFTER = 3

/**
 * Asks now and then, and when the user or the network comes back, whether something changed on the server, and only then
 * for what is shown. `check` asks at once.
 */
export function lookAgain({ surroundings, state, shown, answered, look, isOwn, lost }: Watched): {
  check(): void
  end(): void
} {
  const ended = new AbortController()
  let again = false
  let checking = false
  let failures = 0
  let failingSince = 0
  let cancelNext = () => {}

  const plan = () => {
    cancelNext = surroundings.clock.after(surroundings.visible() ? VISIBLE_INTERVAL : HIDDEN_INTERVAL, check)
  }
  const check = async () => {
    if (checking) return
    checking = true
    cancelNext()
    try {
      const now = await state(ended.signal)
      answered?.()
      if (failures >= LOST_AFTER) lost?.(null)
      failures = 0
      const isNew = now !== shown()
      // Some servers tell of something new a moment before their lists have it, so what others change is looked at twice.
      const isForeign = !isOwn() && isNew
      // A change that could not be taken yet is one for the next check.
      if ((isNew || again) && (await look(ended.signal))) again = isForeign
    } catch {
      // The next check asks again.
      if (failures === 0) failingSince = Date.now()
      failures++
      if (failures === LOST_AFTER && !ended.signal.aborted) lost?.(failingSince)
    }
    checking = false
    if (!ended.signal.aborted) plan()
  }
  const stopListening = surroundings.onReturn(check)
  plan()
  return {
    check,
    end() {
      ended.abort()
      cancelNext()
      stopListening()
    },
  }
}
