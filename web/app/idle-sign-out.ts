import { readStored, writeStored } from '../lib/browser-storage.ts'

/** The choices in minutes without activity. 0 means never. */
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
  const minutes = readNumber(IDLE_MINUTES_KEY)
  return IDLE_SIGNOUT_CHOICES.includes(minutes) ? minutes : 0
}

/** Throws if the browser can't store it. The previous choice then stays in effect. */
export function writeIdleMinutes(minutes: number): void {
  if (!IDLE_SIGNOUT_CHOICES.includes(minutes)) throw new Error('Choose one of the listed times.')
  if (minutes) localStorage.setItem(IDLE_MINUTES_KEY, String(minutes))
  else localStorage.removeItem(IDLE_MINUTES_KEY)
  window.dispatchEvent(new Event(IDLE_SIGNOUT_CHANGED))
}

/** The time of the user's last activity in any tab of this browser, or 0 if unknown. */
export function readLastActivity(): number {
  return Math.max(0, readNumber(LAST_ACTIVITY_KEY))
}

type IdlePhase = { name: 'active' } | { name: 'warning'; remaining: number } | { name: 'expired' }

export function idlePhase(now: number, lastActivity: number, minutes: number): IdlePhase {
  if (!minutes) return { name: 'active' }
  const remaining = lastActivity + minutes * 60_000 - now
  if (remaining <= 0) return { name: 'expired' }
  return remaining <= WARNING_MS ? { name: 'warning', remaining } : { name: 'active' }
}

export interface IdleWatch {
  /** Called when the user confirms in the warning dialog that they are still there. */
  stay(): void
  stop(): void
}

/**
 * Measures the time without activity across all tabs. They share the time of the last activity, so they all warn and
 * expire at the same time. `warn` is called with the remaining seconds, or with null while there is no warning.
 */
export function watchIdle(minutes: number, warn: (seconds: number | null) => void, expire: () => void): IdleWatch {
  const controller = new AbortController()
  let lastOwnActivity = 0
  let lastWritten = 0
  let isWarning = false
  let hasExpired = false

  const record = (force: boolean) => {
    lastOwnActivity = Date.now()
    if (!force && lastOwnActivity - lastWritten < IDLE_ACTIVITY_WRITE_MS) return
    lastWritten = lastOwnActivity
    // If the browser can't store it, this tab still tracks its own activity.
    writeStored(LAST_ACTIVITY_KEY, String(lastOwnActivity))
  }
  const check = () => {
    const phase = idlePhase(Date.now(), Math.max(lastOwnActivity, readLastActivity()), minutes)
    isWarning = phase.name === 'warning'
    warn(phase.name === 'warning' ? Math.ceil(phase.remaining / 1000) : null)
    if (phase.name === 'expired' && !hasExpired) {
      hasExpired = true
      expire()
    }
    return phase
  }
  const onActivity = () => {
    // During the warning only its button counts as activity, because anything can nudge a mouse.
    if (!isWarning && check().name === 'active') record(false)
  }
  const onStorage = ({ key }: StorageEvent) => {
    if (key === LAST_ACTIVITY_KEY) check()
  }

  record(true)
  const options = { signal: controller.signal, capture: true, passive: true }
  for (const event of ACTIVITY_EVENTS) document.addEventListener(event, onActivity, options)
  document.addEventListener('visibilitychange', check, options)
  window.addEventListener('focus', check, { signal: controller.signal })
  window.addEventListener('storage', onStorage, { signal: controller.signal })
  const timer = setInterval(check, 1000)

  return {
    stay() {
      record(true)
      check()
    },
    stop() {
      controller.abort()
      clearInterval(timer)
      warn(null)
    },
  }
}

function readNumber(key: string): number {
  const number = Number(readStored(key))
  return Number.isFinite(number) ? number : 0
}
