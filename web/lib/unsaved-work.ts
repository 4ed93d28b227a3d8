const unsavedWork = new Set<object>()
const backgroundWork = new Set<object>()
const openViews = new Set<object>()
const finishers = new Set<() => Promise<boolean>>()
const listeners = new Set<() => void>()

/**
 * Called when the user has unsaved text or a change is being saved. Until the returned function is called, the browser
 * asks for confirmation before the page is closed.
 */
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

/** Calls the listener when the result of `hasUnsavedWork` may have changed. The returned function unsubscribes it. */
export function onUnsavedWorkChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Whether there is unsaved work that the user is busy with, which leaving the current view would discard. */
export function hasUnsavedWork(): boolean {
  return unsavedWork.size > 0
}

/** Resolves as soon as `hasUnsavedWork` returns false. */
export function waitForUnsavedWork(): Promise<void> {
  return waitUntil(() => !hasUnsavedWork())
}

/**
 * Registers work that has to be completed before the user leaves the mailbox, such as a message in its undo period. The
 * returned function removes it.
 */
export function finishBeforeLeaving(finish: () => Promise<boolean>): () => void {
  finishers.add(finish)
  return () => finishers.delete(finish)
}

/**
 * Completes all registered work before the user leaves the mailbox. If it returns false, something failed and is shown,
 * and the user has to stay.
 */
export async function finishPendingWork(): Promise<boolean> {
  const results = await Promise.all([...finishers].map((finish) => finish()))
  return results.every(Boolean)
}

/**
 * Called when work runs in the background while the user does something else in this mailbox. The browser asks for
 * confirmation before the page is closed. If the user tries to leave the mailbox, `show` is called instead. The
 * returned function ends this.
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
    notifyListeners()
  }
}

/** Whether there is unsaved work or background work that would be lost if the user left the mailbox. */
export function isMailboxBusy(): boolean {
  return hasUnsavedWork() || backgroundWork.size > 0
}

/**
 * Called when a dialog opens, or when the user writes something elsewhere. Until the returned function is called, the
 * page doesn't leave the mailbox by itself, even if everything is saved.
 */
export function keepMailboxOpen(): () => void {
  const view = {}
  openViews.add(view)
  return () => {
    openViews.delete(view)
    notifyListeners()
  }
}

/** Whether the page may leave the mailbox by itself, without closing something that the user is busy with. */
export function canLeaveMailbox(): boolean {
  return !isMailboxBusy() && openViews.size === 0
}

/** Resolves as soon as `canLeaveMailbox` returns true. */
export function waitToLeaveMailbox(): Promise<void> {
  return waitUntil(canLeaveMailbox)
}

async function waitUntil(condition: () => boolean): Promise<void> {
  if (condition()) return
  const { promise, resolve } = Promise.withResolvers<void>()
  const unsubscribe = onUnsavedWorkChange(() => condition() && resolve())
  await promise
  unsubscribe()
}

/** Whether the browser would ask for confirmation before the page is closed. */
export function needsConfirmation(): boolean {
  return !window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
}

function confirmBeforeUnload(signal: AbortSignal): void {
  window.addEventListener('beforeunload', (event) => event.preventDefault(), { signal })
}

function notifyListeners(): void {
  for (const listener of listeners) listener()
}
