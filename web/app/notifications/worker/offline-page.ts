import { pageRelativeUrl } from '../../../lib/page-url.ts'
import { isApp } from './service-worker.ts'

/** The only files that are cached: a page that says that Tavro can't be reached, and its image. */
const PAGE = pageRelativeUrl('offline.html').href
const ICON = pageRelativeUrl('brand/tavro-chartreuse.svg').href
const CACHE_PREFIX = `tavro-public-offline-${encodeURIComponent(pageRelativeUrl('.').pathname)}-`
const CACHE_NAME = `${CACHE_PREFIX}v2`

export async function cacheOfflinePage(): Promise<void> {
  const cache = await caches.open(CACHE_NAME)
  await cache.addAll([PAGE, ICON])
}

export async function deleteOldCaches(): Promise<void> {
  const oldCaches = (await caches.keys()).filter((name) => name.startsWith(CACHE_PREFIX) && name !== CACHE_NAME)
  await Promise.all(oldCaches.map((name) => caches.delete(name)))
}

/** Returns undefined for requests that the worker doesn't handle: all but those for the page itself and the image. */
export function offlineResponse(request: Request): Promise<Response> | undefined {
  if (request.method !== 'GET') return undefined
  if (request.url === ICON) return iconResponse(request)
  return request.mode === 'navigate' && isApp(request.url) ? pageResponse(request) : undefined
}

async function iconResponse(request: Request): Promise<Response> {
  return (await readCached(ICON)) ?? fetch(request)
}

async function pageResponse(request: Request): Promise<Response> {
  const response = await fetch(request, { cache: 'no-store' }).catch(() => undefined)
  if (response && response.status < 502) return response
  // While Tavro restarts, its reverse proxy responds with status 502.
  return (await readCached(PAGE)) ?? response ?? Response.error()
}

async function readCached(url: string): Promise<Response | undefined> {
  return (await caches.open(CACHE_NAME)).match(url)
}
