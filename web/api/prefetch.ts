import { isString } from '../../shared/lib/record.ts'
import { readStoredList, writeStored } from '../lib/browser-storage.ts'
import { pageRelativeUrl } from '../lib/page-url.ts'

const KEY = 'tavro:first-requests'
/** What users see first. Normally these routes have to wait until the page knows who is signed in. */
const ROUTES = ['mailboxes', 'messages']
/** Older responses may be outdated. */
const MAX_AGE_MS = 10_000
/** Without a timeout, a request on a dead connection would never end. */
const REQUEST_TIMEOUT_MS = 25_000

const responses = new Map<string, Promise<Response | undefined>>()
const requestedPaths = new Map<string, string>()

/**
 * Requests what the page showed first the last time, while it is still loading the session. The server rejects these
 * requests if someone else has signed in since. If nobody was signed in, it prefetches the sign-in options instead.
 * Returns whether somebody was signed in.
 */
export function prefetchFirstRequests(): boolean {
  const paths = readStoredList(KEY)
    .filter(isString)
    .filter((path) => ROUTES.includes(routeOf(path)))
  for (const path of paths.length > 0 ? paths : ['config']) {
    const request = fetch(pageRelativeUrl(`api/${path}`), {
      credentials: 'same-origin',
      cache: 'no-store',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
    responses.set(
      path,
      request.then(
        (response) => (response.ok ? response : undefined),
        () => undefined,
      ),
    )
  }
  setTimeout(() => responses.clear(), MAX_AGE_MS)
  return paths.length > 0
}

/** Returns the prefetched response for a path. Each one can only be used once. */
export function takePrefetched(path: string): Promise<Response | undefined> | undefined {
  rememberPath(path)
  const response = responses.get(path)
  responses.delete(path)
  return response
}

/** Called when signing out, so that nothing reveals what the user looked at. */
export function clearPrefetched(): void {
  responses.clear()
  requestedPaths.clear()
  writeStored(KEY, null)
}

function rememberPath(path: string): void {
  const route = routeOf(path)
  if (!ROUTES.includes(route) || requestedPaths.has(route)) return
  requestedPaths.set(route, path)
  writeStored(KEY, JSON.stringify([...requestedPaths.values()]))
}

function routeOf(path: string): string {
  return path.split('?', 1)[0] ?? ''
}
