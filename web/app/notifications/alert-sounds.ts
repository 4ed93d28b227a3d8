import { unlessAborted } from '../../../shared/lib/unless-aborted.ts'
import { pageRelativeUrl } from '../../lib/page-url.ts'

const ALERT_SOUNDS = { mail: 'sounds/amber.ogg', calendar: 'sounds/evensong.ogg' }

type AlertSound = keyof typeof ALERT_SOUNDS

/** Alerts that arrive together play a single sound. */
const MIN_INTERVAL_MS = 1500
/** Some browsers delay playback until the tab becomes visible. The notification must not wait for that. */
const START_TIMEOUT_MS = 2000

const soundUrls = new Map<AlertSound, Promise<string>>()
let lastPlayed = -Infinity

/** Returns false if the browser doesn't play the sound, so that the system's notification sound can be used instead. */
export async function playAlertSound(kind: AlertSound, now = Date.now()): Promise<boolean> {
  if (now - lastPlayed < MIN_INTERVAL_MS) return true
  const sound = new Audio()
  const timeout = AbortSignal.timeout(START_TIMEOUT_MS)
  try {
    sound.src = await unlessAborted(timeout, getSoundUrl(kind))
    await unlessAborted(timeout, sound.play())
    lastPlayed = now
    return true
  } catch {
    sound.pause()
    return false
  }
}

/** Kept in memory, because the page may be offline at the next alert. */
function getSoundUrl(kind: AlertSound): Promise<string> {
  const url = soundUrls.get(kind) ?? loadSound(ALERT_SOUNDS[kind])
  soundUrls.set(kind, url)
  url.catch(() => soundUrls.delete(kind))
  return url
}

async function loadSound(file: string): Promise<string> {
  const response = await fetch(pageRelativeUrl(file))
  if (!response.ok) throw new Error('Alert sound unavailable.')
  return URL.createObjectURL(new Blob([await response.arrayBuffer()], { type: 'audio/ogg' }))
}
