import { WINDOW_NOTIFICATION } from '../../lib/window-notifications.ts'

const MESSAGES = ['tavro-open-mail', 'tavro-open-calendar']
const IN_ADDRESS = '#tavro-notice='

/**
 * Hands on what clicked notifications carry: it comes from the notification worker, from the desktop's window, or in the
 * address of a page that was opened for it. `take` tells whether it was meant. The result ends it.
 */
export function followClickedNotices(take: (data: unknown) => boolean): () => void {
  const end = new AbortController()
  const { signal } = end
  const fromWorker = ({ data }: MessageEvent) => void (MESSAGES.includes(data?.type) && take(data))
  const fromWindow = (event: Event) => void take((event as CustomEvent<unknown>).detail)
  const fromAddress = () => {
    if (take(noticeInAddress())) history.replaceState(history.state, '', location.pathname + location.search)
  }
  navigator.serviceWorker.addEventListener('message', fromWorker, { signal })
  window.addEventListener(WINDOW_NOTIFICATION, fromWindow, { signal })
  window.addEventListener('hashchange', fromAddress, { signal })
  fromAddress()
  return () => end.abort()
}

function noticeInAddress(): unknown {
  if (!location.hash.startsWith(IN_ADDRESS)) return undefined
  try {
    return JSON.parse(decodeURIComponent(location.hash.slice(IN_ADDRESS.length)))
  } catch {
    return undefined
  }
}
