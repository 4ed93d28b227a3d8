import { cacheOfflinePage, deleteOldCaches, offlineResponse } from './offline-page.ts'
import { openNotice } from './open-notice.ts'
import { showPushAlert } from './push-alert.ts'
import { worker } from './service-worker.ts'

/**
 * The service worker. Shows notifications for new mail while Tavro is closed, and opens the item of a clicked
 * notification. It is built into a separate script next to the page. It never caches the app or any mail.
 */
worker.addEventListener('install', (event) => {
  // Otherwise browsers would start the worker for each API request, although it doesn't handle them.
  event.addRoutes?.({ condition: { requestMode: 'cors' }, source: 'network' }).catch(() => {})
  event.waitUntil(cacheOfflinePage().then(() => worker.skipWaiting()))
})
worker.addEventListener('activate', (event) => event.waitUntil(deleteOldCaches().then(() => worker.clients.claim())))
worker.addEventListener('fetch', (event) => {
  const response = offlineResponse(event.request)
  if (response) event.respondWith(response)
})
worker.addEventListener('push', (event) => event.waitUntil(showPushAlert(event.data)))
worker.addEventListener('notificationclick', (event) => {
  event.notification.close()
  event.waitUntil(openNotice(event.notification.data))
})
