import { pageRelativeUrl } from '../../../lib/page-url.ts'
import { isApp } from './service-worker.ts'

/** All that is kept of Tavro: a page that says that it cannot be reached, and the picture on it. */
const PAGE = pageRelativeUrl('offline.html').href
const ICON = pageRelativeUrl('brand/tavro-chartreuse.svg').href
const CACHES = `tavro-public-offline-${encodeURIComponent(pageRelativeUrl('.').pathname)}-`
const CACHE = `${CACHES}v2`

export async function keepOfflinePage(): Promise<void> {
  const cache = await caches.open(CACHE)
  await cache.addAll([PAGE, ICON])
}

export async function dropOlderPages(): Promise<void> {
  const old = (await caches.keys()).filter((name) => name.startsWith(CACHES) && name !== CACHE)
  await Promise.all(old.map((name) => caches.delete(name)))
}

/** Nothing for what is none of the worker's business: everything but the app's own address, and the picture. */
export function offlineAnswer(request: Request): Promise<Response> | undefined {
  if (request.method !== 'GET') return undefined
  if (request.url === ICON) return iconAnswer(request)
  return request.mode === 'navigate' && isApp(request.url) ? appOrOfflinePage(request) : undefined
}

async function iconAnswer(request: Request): Promise<Response> {
  return (await kept(ICON)) ?? fetch(request)
}

async function appOrOfflinePage(request: Request): Promise<Response> {
  try {
    return await fetch(request, { cache: 'no-store' })
  } catch {
    return (await kept(PAGE)) ?? Response.error()
  }
}

async function kept(url: string): Promise<Response | undefined> {
  return (await caches.open(CACHE)).match(url)
}
