import { isString } from '../../shared/lib/record.ts'
import { readStoredList, writeStored } from '../lib/browser-storage.ts'
import { pageRelativeUrl } from '../lib/page-url.ts'

const KEY = 'tavro:first-requests'
/** What is seen first, but can only be asked for once it is known who is signed in. */
const ROUTES = ['mailboxes', 'messages']
/** Older answers are no longer how things are. */
const FRESH_FOR = 10_000
/** A connection that has silently died answers never. */
const LONGEST_WAIT = 25_000

const answers = new Map<string, Promise<Response | undefined>>()
const asked = new Map<string, string>()

/**
 * Asks again for what the page showed first the last time, while it still learns who is signed in. The server refuses
 * what belongs to another sign-in by now. Where nobody was, the page will ask how one signs in. Tells whether somebody
 * was.
 */
export function prefetchFirstRequests(): boolean {
  const seen = readStoredList(KEY)
    .filter(isString)
    .filter((path) => ROUTES.includes(routeOf(path)))
  for (const path of seen.length > 0 ? seen : ['config']) {
    const request = fetch(pageRelativeUrl(`api/${path}`), {
      credentials: 'same-origin',
      cache: 'no-store',
      signal: AbortSignal.timeout(LONGEST_WAIT),
    })
    answers.set(
      path,
      request.then(
        (reply) => (reply.ok ? reply : undefined),
        () => undefined,
      ),
    )
  }
  setTimeout(() => answers.clear(), FRESH_FOR)
  return seen.length > 0
}

/** The answer that is on its way already, once. */
export function takePrefetched(path: string): Promise<Response | undefined> | undefined {
  remember(path)
  const answer = answers.get(path)
  answers.delete(path)
  return answer
}

/** After signing out nothing tells any more what somebody looked at. */
export function clearPrefetched(): void {
  answers.clear()
  asked.clear()
  writeStored(KEY, null)
}

function remember(path: string): void {
  const route = routeOf(path)
  if (!ROUTES.includes(route) || asked.has(route)) return
  asked.set(route, path)
  writeStored(KEY, JSON.stringify([...asked.values()]))
}

function routeOf(path: string): string {
  return path.split('?', 1)[0] ?? ''
}
