import { dropOlderPages, keepOfflinePage, offlineAnswer } from './offline-page.ts'
import { openNotice } from './open-notice.ts'
import { showPushAlert } from './push-alert.ts'
import { worker } from './service-worker.ts'

/**
 * Stands in for the page where that is closed: tells of new mail, and opens what a notification is about. It is built
 * into one script of its own beside the page. The app itself, and mail, are never kept by it.
 */
worker.addEventListener('install', (event) => {
  // A browser would start a sleeping worker for each call of the local API, only to hear that it does nothing.
  event.addRoutes?.({ condition: { requestMode: 'cors' }, source: 'network' }).catch(() => {})
  event.waitUntil(keepOfflinePage().then(() => worker.skipWaiting()))
})
worker.addEventListener('activate', (event) => event.waitUntil(dropOlderPages().then(() => worker.clients.claim())))
worker.addEventListener('fetch', (event) => {
  const answer = offlineAnswer(event.request)
  if (answer) event.respondWith(answer)
})
worker.addEventListener('push', (event) => event.waitUntil(showPushAlert(event.data)))
worker.addEventListener('notificationclick', (event) => {
  event.notification.close()
  event.waitUntil(openNotice(event.notification.data))
})
