import { useSyncExternalStore } from 'react'
import { callDesktopApp, isDesktopShell } from './desktop-shell.ts'

const listeners = new Set<() => void>()
let currentVersion: string | null = null
let isOutdated = false

/**
 * Called with the page version that each response of the server reports. The first one is the version of this page.
 * After an update, the desktop application may show the new page while it still runs the old server. That one also
 * sends the version that it works with, so this page counts as outdated until the application is restarted.
 */
export function notePageVersion(version: string | null, matchingVersion: string | null): void {
  currentVersion ??= (isDesktopShell() && matchingVersion) || version
  if (isOutdated || !version || version === currentVersion) return
  isOutdated = true
  for (const listener of listeners) listener()
}

/**
 * Whether the server has been updated since this page was opened. Parts of the page that weren't loaded yet no longer
 * exist then.
 */
export function useIsPageOutdated(): boolean {
  return useSyncExternalStore(subscribe, isPageOutdated)
}

export function isPageOutdated(): boolean {
  return isOutdated
}

/**
 * Returns the button that gets the user to the new version. The desktop application has to restart, because its server
 * was updated as well.
 */
export function updateAction(): { label: string; run(): void } {
  return isDesktopShell()
    ? { label: 'Restart', run: () => void callDesktopApp('action', { action: 'restart' }) }
    : { label: 'Reload', run: () => location.reload() }
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
