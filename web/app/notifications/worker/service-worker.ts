/** What a service worker sees of its browser. The page's own types know pages only. */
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

interface LastingEvent {
  /** Keeps the worker alive until the work is done. */
  waitUntil(work: Promise<unknown>): void
}

interface InstallEvent extends LastingEvent {
  /** Not in all browsers: sends requests past the worker. */
  addRoutes?(route: { condition: { requestMode: RequestMode }; source: 'network' }): Promise<void>
}

interface WorkerEvents {
  install: InstallEvent
  activate: LastingEvent
  fetch: LastingEvent & { request: Request; respondWith(response: Promise<Response>): void }
  push: LastingEvent & { data: { json(): unknown } | null }
  notificationclick: LastingEvent & { notification: Notification }
}

export const worker = self as unknown as ServiceWorkerScope

/** Whether an address is that of the app, whatever stands after its path. */
export function isApp(url: string): boolean {
  const { origin, pathname } = new URL(url)
  return origin + pathname === worker.registration.scope
}
