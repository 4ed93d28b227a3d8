const lockName = (scope: string) => `tavro-notification-focus:${scope}`

/**
 * Holds a lock while this tab has the focus, which tells other tabs and the notification worker that the user is
 * viewing this mailbox. Returns a function that releases it.
 */
export function holdNotificationFocus(scope: string): () => void {
  const controller = new AbortController()
  let lock = new AbortController()
  const updateLock = () => {
    lock.abort()
    if (document.hidden || !document.hasFocus()) return
    lock = new AbortController()
    const { signal } = lock
    const released = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()))
    navigator.locks.request(lockName(scope), { mode: 'shared', signal }, () => released).catch(() => {})
  }
  for (const event of ['focus', 'blur']) window.addEventListener(event, updateLock, { signal: controller.signal })
  document.addEventListener('visibilitychange', updateLock, { signal: controller.signal })
  updateLock()
  return () => {
    controller.abort()
    lock.abort()
  }
}

/** Whether the user is viewing this mailbox in any tab. */
export async function hasNotificationFocus(scope: string): Promise<boolean> {
  const { held } = await navigator.locks.query()
  return held?.some(({ name }) => name === lockName(scope)) ?? false
}
