/** The global scope of a service worker. TypeScript's types for pages don't include it. */
interface ServiceWorkerScope {
  registration: ServiceWorkerRegistration
  clients: {
    claim(): Promise<void>
    matchAll(options: { type: 'window'; includeUncontrolled?: boolean }): Promise<WindowClient[]>
    openWindow(url: string): Promise<unknown>
  }
  skipWaiting(): Promise<void>
  addEventListener<Type extends keyof WorkerEvents>(type: Type, listener: (event: WorkerEvents[Type]) => void): void
}

interface WindowClient {
  url: string
  focused: boolean
  visibilityState: DocumentVisibilityState
  focus(): Promise<unknown>
  postMessage(message: unknown): void
}

interface ExtendableEvent {
  /** Keeps the worker running until the promise settles. */
  waitUntil(work: Promise<unknown>): void
}

interface InstallEvent extends ExtendableEvent {
  /** Makes the browser send matching requests without starting the worker. Not supported by all browsers. */
  addRoutes?(route: { condition: { requestMode: RequestMode }; source: 'network' }): Promise<void>
}

interface WorkerEvents {
  install: InstallEvent
  activate: ExtendableEvent
  fetch: ExtendableEvent & { request: Request; respondWith(response: Promise<Response>): void }
  push: ExtendableEvent & { data: { json(): unknown } | null }
  notificationclick: ExtendableEvent & { notification: Notification }
}

export const worker = self as unknown as ServiceWorkerScope

/** Whether a URL is that of the app, with any query or hash. */
export function isApp(url: string): boolean {
  const { origin, pathname } = new URL(url)
  return origin + pathname === worker.registration.scope
}
