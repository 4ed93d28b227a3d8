import { WINDOW_NOTIFICATION } from '../../lib/window-notifications.ts'

const MESSAGE_TYPES = ['tavro-open-mail', 'tavro-open-calendar']
const HASH_PREFIX = '#tavro-notice='

/**
 * Calls `handle` with the data of each clicked notification. It comes from the notification worker, from the desktop
 * app, or in the URL of a page that was opened by the click. `handle` returns whether the data was for this listener.
 * Returns a function that stops listening.
 */
export function onClickedNotice(handle: (data: unknown) => boolean): () => void {
  const controller = new AbortController()
  const { signal } = controller
  const onWorkerMessage = ({ data }: MessageEvent) => void (MESSAGE_TYPES.includes(data?.type) && handle(data))
  const onWindowEvent = (event: Event) => void handle((event as CustomEvent<unknown>).detail)
  const handleHash = () => {
    if (handle(noticeFromHash())) history.replaceState(history.state, '', location.pathname + location.search)
  }
  navigator.serviceWorker.addEventListener('message', onWorkerMessage, { signal })
  window.addEventListener(WINDOW_NOTIFICATION, onWindowEvent, { signal })
  window.addEventListener('hashchange', handleHash, { signal })
  handleHash()
  return () => controller.abort()
}

function noticeFromHash(): unknown {
  if (!location.hash.startsWith(HASH_PREFIX)) return undefined
  try {
    return JSON.parse(decodeURIComponent(location.hash.slice(HASH_PREFIX.length)))
  } catch {
    return undefined
  }
}
