const focusLock = (scope: string) => `tavro-notification-focus:${scope}`

/** Tells the other tabs and the notification worker that the user looks at this mailbox. The result ends it. */
export function holdNotificationFocus(scope: string): () => void {
  const end = new AbortController()
  let hold = new AbortController()
  const follow = () => {
    hold.abort()
    if (document.hidden || !document.hasFocus()) return
    hold = new AbortController()
    const { signal } = hold
    const released = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()))
    navigator.locks.request(focusLock(scope), { mode: 'shared', signal }, () => released).catch(() => {})
  }
  for (const change of ['focus', 'blur']) window.addEventListener(change, follow, { signal: end.signal })
  document.addEventListener('visibilitychange', follow, { signal: end.signal })
  follow()
  return () => {
    end.abort()
    hold.abort()
  }
}

/** Whether the user looks at this mailbox, in any tab. */
export async function hasNotificationFocus(scope: string): Promise<boolean> {
  const { held } = await navigator.locks.query()
  return held?.some(({ name }) => name === focusLock(scope)) ?? false
}
