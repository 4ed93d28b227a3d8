import { unlessAborted } from '../../../shared/lib/unless-aborted.ts'
import { pageRelativeUrl } from '../../lib/page-url.ts'

const ALERT_SOUNDS = { mail: 'sounds/amber.ogg', calendar: 'sounds/evensong.ogg' }

type AlertSound = keyof typeof ALERT_SOUNDS

/** Several alerts at once make one sound. */
const SPACING = 1500
/** A browser may keep a tab silent until it is looked at: its alert must not wait for that. */
const LONGEST_START = 2000

const addresses = new Map<AlertSound, Promise<string>>()
let lastPlayed = -Infinity

/** False when the browser does not play it: the system may sound instead. */
export async function playAlertSound(kind: AlertSound, now = Date.now()): Promise<boolean> {
  if (now - lastPlayed < SPACING) return true
  const sound = new Audio()
  const late = AbortSignal.timeout(LONGEST_START)
  try {
    sound.src = await unlessAborted(late, addressOf(kind))
    await unlessAborted(late, sound.play())
    lastPlayed = now
    return true
  } catch {
    sound.pause()
    return false
  }
}

/** It stays for as long as the page, which may be offline when the next alert comes. */
function addressOf(kind: AlertSound): Promise<string> {
  const address = addresses.get(kind) ?? load(ALERT_SOUNDS[kind])
  addresses.set(kind, address)
  address.catch(() => addresses.delete(kind))
  return address
}

async function load(file: string): Promise<string> {
  const reply = await fetch(pageRelativeUrl(file))
  if (!reply.ok) throw new Error('Alert sound unavailable.')
  return URL.createObjectURL(new Blob([await reply.arrayBuffer()], { type: 'audio/ogg' }))
}
