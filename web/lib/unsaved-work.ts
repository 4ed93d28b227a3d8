const unsavedWork = new Set<object>()
const backgroundWork = new Set<object>()
const finishers = new Set<() => Promise<boolean>>()
const listeners = new Set<() => void>()

/** Something would be lost, unsaved text or a running change: the browser asks before the page is left. The result ends it. */
export function addUnsavedWork(): () => void {
  const work = new AbortController()
  unsavedWork.add(work)
  notifyListeners()
  confirmBeforeUnload(work.signal)
  return () => {
    unsavedWork.delete(work)
    work.abort()
    notifyListeners()
  }
}

/** Tells when `hasUnsavedWork` may have changed. The result ends it. */
export function onUnsavedWorkChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** For other ways to lose it. */
export function hasUnsavedWork(): boolean {
  return unsavedWork.size > 0
}

/** For what can wait: settles as soon as nothing would be lost that is in the way. */
export async function waitForUnsavedWork(): Promise<void> {
  if (!hasUnsavedWork()) return
  const { promise, resolve } = Promise.withResolvers<void>()
  const unsubscribe = onUnsavedWorkChange(() => !hasUnsavedWork() && resolve())
  await promise
  unsubscribe()
}

/** For what is about to happen anyway: it happens before whatever would end it. The result takes it back. */
export function finishBeforeLeaving(finish: () => Promise<boolean>): () => void {
  finishers.add(finish)
  return () => finishers.delete(finish)
}

/** Before the mailbox is left. False when something went wrong: it is shown, and the user stays. */
export async function finishPendingWork(): Promise<boolean> {
  const results = await Promise.all([...finishers].map((finish) => finish()))
  return results.every(Boolean)
}

/**
 * Work goes on beside whatever else the user does in this mailbox: the browser asks before the page is left, and who wants
 * to leave the mailbox is shown it instead. The result ends it.
 */
export function addBackgroundWork(show: () => void): () => void {
  const work = new AbortController()
  backgroundWork.add(work)
  confirmBeforeUnload(work.signal)
  const release = finishBeforeLeaving(async () => {
    show()
    return false
  })
  return () => {
    backgroundWork.delete(work)
    work.abort()
    release()
  }
}

/** Something would be lost with the mailbox, be it in the way or beside what the user does. */
export function isMailboxBusy(): boolean {
  return hasUnsavedWork() || backgroundWork.size > 0
}

function confirmBeforeUnload(signal: AbortSignal): void {
  window.addEventListener('beforeunload', (event) => event.preventDefault(), { signal })
}

function notifyListeners(): void {
  for (const listener of listeners) listener()
}
