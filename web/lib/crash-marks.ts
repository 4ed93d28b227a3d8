import { readStored, store } from './browser-storage.ts'
import { randomId } from './random-id.ts'

/**
 * A page that crashes or stands still catches nothing. So what others have made keeps a mark in the browser's storage
 * while it is read and drawn: one that was never taken away tells the next page what has brought this one down.
 */

/** Milliseconds in which the browser mostly lays out and paints what it was given. */
const PAINTING = 2000
/** Frames that it takes to show what is ready. */
const FRAMES = 3
/** A page that is still at it after so long stands still. */
const STANDSTILL = 10_000

const page = randomId()
const lockOf = (owner: string) => `tavro-page:${owner}`
/** How often each is marked, by its place in the storage. */
const marked = new Map<string, number>()
/** The page is being closed, and still runs for a moment. */
let isClosing = false

/** Marks what the page begins to read or draw. The result says that it has gone well. */
export function markForCrash(thing: string): () => void {
  const key = keyOf(thing)
  const others = marked.get(key) ?? 0
  marked.set(key, others + 1)
  if (others === 0) keep(key)
  let isOver = false
  return () => {
    if (isOver) return
    isOver = true
    const left = marked.get(key)! - 1
    if (left > 0) return void marked.set(key, left)
    marked.delete(key)
    store(key, null)
  }
}

/**
 * The same for what the browser draws by itself. It went well when the page still runs after that. Marks should be short:
 * a page that is closed while it is busy may get no time to take them away.
 */
export function markWhilePainted(thing: string, isReady = () => false): () => void {
  const done = markForCrash(thing)
  let frames = 0
  const follow = () => {
    if (isReady() && ++frames === FRAMES) return end()
    frame = requestAnimationFrame(follow)
  }
  let frame = requestAnimationFrame(follow)
  const timer = setTimeout(() => end(), PAINTING)
  const end = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    done()
  }
  return end
}

/** Whether it has brought a page down, here or in another tab. */
export async function hasCrashed(thing: string): Promise<boolean> {
  const key = keyOf(thing)
  const left = readStored(key)
  if (left === null || marked.has(key)) return false
  const [owner = '', since] = left.split(' ')
  if (Date.now() - Number(since) < STANDSTILL && (await isOpen(owner))) return false
  // A page that has just been closed took it away.
  return readStored(key) === left
}

/** Somebody wants it all the same. */
export function forgetCrash(thing: string): void {
  store(keyOf(thing), null)
}

/** The browser lets go of the lock when the page ends, however it does. */
async function isOpen(owner: string): Promise<boolean> {
  const { held = [], pending = [] } = await navigator.locks.query()
  return [...held, ...pending].some(({ name }) => name === lockOf(owner))
}

/** From the start, since a page that is being closed may come to its first letter only then. */
export function followPageEnd(): void {
  // Over plain http, where there is only the sample mailbox, there are no locks.
  navigator.locks?.request(lockOf(page), () => new Promise(() => {})).catch(() => {})
  const takeAway = () => {
    for (const key of marked.keys()) store(key, null)
  }
  window.addEventListener('pagehide', () => {
    isClosing = true
    takeAway()
  })
  window.addEventListener('pageshow', () => {
    isClosing = false
  })
  // Pages that nobody sees are ended without a word.
  document.addEventListener('visibilitychange', () => (document.hidden ? takeAway() : [...marked.keys()].forEach(keep)))
}

function keep(key: string): void {
  if (!isClosing && !document.hidden) store(key, `${page} ${Date.now()}`)
}

/** Whoever uses this browser next learns nothing from it: ids can name folders. */
function keyOf(thing: string): string {
  let sum = 0xcbf29ce484222325n
  for (const byte of new TextEncoder().encode(thing)) sum = BigInt.asUintN(64, (sum ^ BigInt(byte)) * 0x100000001b3n)
  return `tavro:unfinished:${sum.toString(36)}`
}
