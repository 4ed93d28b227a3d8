import { readStored, writeStored } from './browser-storage.ts'
import { randomId } from './random-id.ts'

/**
 * A page that crashes or stands still catches nothing. So what others have made keeps a mark in the browser's storage
 * while it is read and drawn: one that was never taken away tells the next page what has brought this one down.
 */

/** Milliseconds in which the browser mostly lays out and paints what it was given. */
const PAINT_TIMEOUT_MS = 2000
/** Frames that it takes to show what is ready. */
const FRAMES_TO_PAINT = 3
/** A page that is still at it after so long stands still. */
const HANG_TIMEOUT_MS = 10_000

const pageId = randomId()
const lockName = (owner: string) => `tavro-page:${owner}`
/** How often each is marked, by its place in the storage. */
const watchCounts = new Map<string, number>()
/** The page is being closed, and still runs for a moment. */
let isClosing = false

/** Marks what the page begins to read or draw. The result says that it has gone well. */
export function watchForCrash(contentId: string): () => void {
  const key = keyOf(contentId)
  const count = watchCounts.get(key) ?? 0
  watchCounts.set(key, count + 1)
  if (count === 0) writeMarker(key)
  let isFinished = false
  return () => {
    if (isFinished) return
    isFinished = true
    const remaining = watchCounts.get(key)! - 1
    if (remaining > 0) return void watchCounts.set(key, remaining)
    watchCounts.delete(key)
    writeStored(key, null)
  }
}

/**
 * The same for what the browser draws by itself. It went well when the page still runs after that. Marks should be short:
 * a page that is closed while it is busy may get no time to take them away.
 */
export function watchWhilePainted(contentId: string, isReady = () => false): () => void {
  const done = watchForCrash(contentId)
  let frames = 0
  const onFrame = () => {
    if (isReady() && ++frames === FRAMES_TO_PAINT) return end()
    frame = requestAnimationFrame(onFrame)
  }
  let frame = requestAnimationFrame(onFrame)
  const timer = setTimeout(() => end(), PAINT_TIMEOUT_MS)
  const end = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    done()
  }
  return end
}

/** Whether it has brought a page down, here or in another tab. */
export async function hasCrashed(contentId: string): Promise<boolean> {
  const key = keyOf(contentId)
  const marker = readStored(key)
  if (marker === null || watchCounts.has(key)) return false
  const [owner = '', since] = marker.split(' ')
  if (Date.now() - Number(since) < HANG_TIMEOUT_MS && (await isPageOpen(owner))) return false
  // A page that has just been closed took it away.
  return readStored(key) === marker
}

/** Somebody wants it all the same. */
export function forgetCrash(contentId: string): void {
  writeStored(keyOf(contentId), null)
}

/** The browser lets go of the lock when the page ends, however it does. */
async function isPageOpen(owner: string): Promise<boolean> {
  const { held = [], pending = [] } = await navigator.locks.query()
  return [...held, ...pending].some(({ name }) => name === lockName(owner))
}

/** From the start, since a page that is being closed may come to its first letter only then. */
export function startCrashDetection(): void {
  // Over plain http, where there is only the sample mailbox, there are no locks.
  navigator.locks?.request(lockName(pageId), () => new Promise(() => {})).catch(() => {})
  const removeMarkers = () => {
    for (const key of watchCounts.keys()) writeStored(key, null)
  }
  window.addEventListener('pagehide', () => {
    isClosing = true
    removeMarkers()
  })
  window.addEventListener('pageshow', () => {
    isClosing = false
  })
  // Pages that nobody sees are ended without a word.
  document.addEventListener('visibilitychange', () => (document.hidden ? removeMarkers() : [...watchCounts.keys()].forEach(writeMarker)))
}

function writeMarker(key: string): void {
  if (!isClosing && !document.hidden) writeStored(key, `${pageId} ${Date.now()}`)
}

/** Whoever uses this browser next learns nothing from it: ids can name folders. */
function keyOf(contentId: string): string {
  let hash = 0xcbf29ce484222325n
  for (const byte of new TextEncoder().encode(contentId)) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n)
  return `tavro:unfinished:${hash.toString(36)}`
}
