import { isString } from '../../shared/lib/record.ts'
import { readStoredList, writeStored } from '../lib/browser-storage.ts'
import { pageRelativeUrl } from '../lib/page-url.ts'

const KEY = 'tavro:first-requests'
/** What users see first. Normally these routes have to wait until the page knows who is signed in. */
const MAIL_ROUTES = ['mailboxes', 'messages']
const ROUTES = ['session', ...MAIL_ROUTES]
const SIGN_IN_PATHS = ['config', 'session?refresh=1']
/** Older responses may be outdated. */
const MAX_AGE_MS = 10_000
/** Without a timeout, a request on a dead connection would never end. */
const REQUEST_TIMEOUT_MS = 25_000

const responses = new Map<string, Promise<Response | undefined>>()
const requestedPaths = new Map<string, string>()

/**
 * Requests what the page showed first the last time, while its code is still loading. The server rejects these requests
 * if someone else has signed in since. If nobody was signed in, it prefetches what the sign-in form needs.
 */
export function prefetchFirstRequests(): void {
  const paths = readStoredList(KEY)
    .filter(isString)
    .filter((path) => ROUTES.includes(routeOf(path)))
  const wasSignedIn = paths.some(isForMail)
  for (const path of new Set(wasSignedIn ? paths : [...paths, ...SIGN_IN_PATHS])) {
    const request = fetch(pageRelativeUrl(`api/${path}`), {
      credentials: 'same-origin',
      cache: 'no-store',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
    responses.set(
      path,
      request.then(
        (response) => (response.ok || !isForMail(path) ? withContent(response) : undefined),
        () => undefined,
      ),
    )
  }
  setTimeout(() => responses.clear(), MAX_AGE_MS)
}

/** Reads the response at once, so that the page can show it as soon as its code has loaded. */
function withContent(response: Response): Response {
  const content = response.json()
  content.catch(() => {})
  response.json = () => content
  return response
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

function isForMail(path: string): boolean {
  return MAIL_ROUTES.includes(routeOf(path))
}

function routeOf(path: string): string {
  return path.split('?', 1)[0] ?? ''
}
