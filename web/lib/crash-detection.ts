import { readStored, writeStored } from './browser-storage.ts'
import { randomId } from './random-id.ts'

/**
 * A page that crashes or hangs can't catch an error. So messages and files from others get a marker in the browser's
 * storage while they are parsed and rendered. A marker that was never removed tells the next page what crashed this
 * one.
 */

/** The time in which browsers usually lay out and paint new content. */
const PAINT_TIMEOUT_MS = 2000
/** The number of animation frames until content that is ready has been painted. */
const FRAMES_TO_PAINT = 3
/** A page that needs longer than this for one message or file is considered hung. */
const HANG_TIMEOUT_MS = 10_000

export const pageId = randomId()
const lockName = (owner: string) => `tavro-page:${owner}`
/** The number of active watches for each storage key. */
const watchCounts = new Map<string, number>()
/** The page is being closed, but its scripts still run for a moment. */
let isClosing = false

/** Sets a marker before content is parsed or rendered. Call the returned function once that has succeeded. */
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
 * Like `watchForCrash`, for content that the browser renders by itself. If the page still runs afterwards, it has
 * succeeded. Markers should be short-lived, because a page that is closed while it is busy may not get the time to
 * remove them.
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

/** Whether this content has crashed a page, in this tab or another one. */
export async function hasCrashed(contentId: string): Promise<boolean> {
  const key = keyOf(contentId)
  const marker = readStored(key)
  if (marker === null || watchCounts.has(key)) return false
  const [owner = '', since] = marker.split(' ')
  if (Date.now() - Number(since) < HANG_TIMEOUT_MS && (await isPageOpen(owner))) return false
  // If the marker is gone now, the page that set it has just been closed normally.
  return readStored(key) === marker
}

/** Called when the user opens the content anyway. */
export function forgetCrash(contentId: string): void {
  writeStored(keyOf(contentId), null)
}

/** The browser releases the page's lock when the page ends, even if it crashes. */
export async function isPageOpen(owner: string): Promise<boolean> {
  const { held = [], pending = [] } = await navigator.locks.query()
  return [...held, ...pending].some(({ name }) => name === lockName(owner))
}

/** Call this when the page starts: a page that is being closed may load its first message only then. */
export function startCrashDetection(): void {
  // The Web Locks API is missing on pages served over plain http, which only have the sample mailbox.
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
  // Browsers discard hidden pages without any event.
  document.addEventListener('visibilitychange', () =>
    document.hidden ? removeMarkers() : [...watchCounts.keys()].forEach(writeMarker),
  )
}

function writeMarker(key: string): void {
  if (!isClosing && !document.hidden) writeStored(key, `${pageId} ${Date.now()}`)
}

/** Hashed, because ids can contain folder names that the next user of this browser must not see. */
function keyOf(contentId: string): string {
  let hash = 0xcbf29ce484222325n
  for (const byte of new TextEncoder().encode(contentId))
    hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n)
  return `tavro:unfinished:${hash.toString(36)}`
}
