import type { Surroundings } from '../lib/surroundings.ts'

interface Watched {
  surroundings: Surroundings
  /** A text that changes whenever something of what is shown may have changed. */
  state(signal: AbortSignal): Promise<string>
  /** Brings it up to date. False when that has to be done again. */
  look(signal: AbortSignal): Promise<boolean>
}

const VISIBLE_INTERVAL = 10_000
const HIDDEN_INTERVAL = 60_000

/**
 * Asks now and then, and when the user or the network comes back, whether something changed on the server, and only then
 * for what is shown. `check` asks at once.
 */
export function lookAgain({ surroundings, state, look }: Watched): { check(): void; end(): void } {
  const ended = new AbortController()
  let known: string | undefined
  let last: string | undefined
  let checking = false
  let cancelNext = () => {}

  const check = async () => {
    if (checking) return
    checking = true
    cancelNext()
    try {
      const now = await state(ended.signal)
      // Some servers tell of something new a moment before their lists have it, so each change is looked at twice.
      const isSecond = last === now
      last = now
      // A change that could not be taken yet is one for the next check.
      if (known !== now) known = (await look(ended.signal)) && isSecond ? now : undefined
    } catch {
      // The next check asks again.
    }
    checking = false
    if (ended.signal.aborted) return
    cancelNext = surroundings.clock.after(surroundings.visible() ? VISIBLE_INTERVAL : HIDDEN_INTERVAL, check)
  }
  const stopListening = surroundings.onReturn(check)
  check()
  return {
    check,
    end() {
      ended.abort()
      cancelNext()
      stopListening()
    },
  }
}
