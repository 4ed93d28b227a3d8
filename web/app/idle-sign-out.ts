import { readStored, writeStored } from '../lib/browser-storage.ts'

/** Minutes without activity after which this device signs out; 0 for never. */
export const IDLE_SIGNOUT_CHOICES = [0, 15, 30, 60, 240, 480]
const IDLE_ACTIVITY_WRITE_MS = 10_000
export const IDLE_SIGNOUT_CHANGED = 'tavro-idle-signout-changed'
export const IDLE_MINUTES_KEY = 'tavro:idle-signout-minutes'
const LAST_ACTIVITY_KEY = 'tavro:last-activity'

const ACTIVITY_EVENTS = ['pointerdown', 'pointermove', 'keydown', 'wheel', 'touchstart']
const WARNING_MS = 60_000

export function idleChoiceLabel(minutes: number): string {
  if (!minutes) return 'Never'
  if (minutes < 60) return `After ${minutes} minutes`
  return minutes === 60 ? 'After 1 hour' : `After ${minutes / 60} hours`
}

export function readIdleMinutes(): number {
  const minutes = storedNumber(IDLE_MINUTES_KEY)
  return IDLE_SIGNOUT_CHOICES.includes(minutes) ? minutes : 0
}

/** Throws when the browser refuses to store it; the choice before then holds. */
export function writeIdleMinutes(minutes: number): void {
  if (!IDLE_SIGNOUT_CHOICES.includes(minutes)) throw new Error('Choose one of the listed times.')
  if (minutes) localStorage.setItem(IDLE_MINUTES_KEY, String(minutes))
  else localStorage.removeItem(IDLE_MINUTES_KEY)
  window.dispatchEvent(new Event(IDLE_SIGNOUT_CHANGED))
}

/** When the user was last active in any tab of this device; 0 when nobody knows. */
export function readLastActivity(): number {
  return Math.max(0, storedNumber(LAST_ACTIVITY_KEY))
}

type IdlePhase = { name: 'active' } | { name: 'warning'; remaining: number } | { name: 'expired' }

export function idlePhase(now: number, lastActivity: number, minutes: number): IdlePhase {
  if (!minutes) return { name: 'active' }
  const remaining = lastActivity + minutes * 60_000 - now
  if (remaining <= 0) return { name: 'expired' }
  return remaining <= WARNING_MS ? { name: 'warning', remaining } : { name: 'active' }
}

export interface IdleWatch {
  /** The user answered the warning. */
  stay(): void
  stop(): void
}

/**
 * Counts the time without activity, together with the other tabs: all of them read the same last moment and so warn and
 * expire together. `warn` hears the seconds left, or null when nothing threatens.
 */
export function watchIdle(minutes: number, warn: (seconds: number | null) => void, expire: () => void): IdleWatch {
  const end = new AbortController()
  let own = 0
  let written = 0
  let warning = false
  let expired = false

  const record = (force: boolean) => {
    own = Date.now()
    if (!force && own - written < IDLE_ACTIVITY_WRITE_MS) return
    written = own
    // Where the browser refuses, this tab still counts its own activity.
    writeStored(LAST_ACTIVITY_KEY, String(own))
  }
  const check = () => {
    const phase = idlePhase(Date.now(), Math.max(own, readLastActivity()), minutes)
    warning = phase.name === 'warning'
    warn(phase.name === 'warning' ? Math.ceil(phase.remaining / 1000) : null)
    if (phase.name === 'expired' && !expired) {
      expired = true
      expire()
    }
    return phase
  }
  const active = () => {
    // During the warning only its button counts: a nudged mouse is nobody.
    if (!warning && check().name === 'active') record(false)
  }
  const storage = ({ key }: StorageEvent) => {
    if (key === LAST_ACTIVITY_KEY) check()
  }

  record(true)
  const options = { signal: end.signal, capture: true, passive: true }
  for (const event of ACTIVITY_EVENTS) document.addEventListener(event, active, options)
  document.addEventListener('visibilitychange', check, options)
  window.addEventListener('focus', check, { signal: end.signal })
  window.addEventListener('storage', storage, { signal: end.signal })
  const timer = setInterval(check, 1000)

  return {
    stay() {
      record(true)
      check()
    },
    stop() {
      end.abort()
      clearInterval(timer)
      warn(null)
    },
  }
}

function storedNumber(key: string): number {
  const number = Number(readStored(key))
  return Number.isFinite(number) ? number : 0
}
