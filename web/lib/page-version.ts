import { useSyncExternalStore } from 'react'
import { callDesktopApp, isDesktopShell } from './desktop-shell.ts'

const listeners = new Set<() => void>()
let currentVersion: string | null = null
let isOutdated = false

/**
 * Each answer of the server names its page. The first one that this page heard is its own, unless the desktop application
 * still runs the server of the one before: then only its next start puts that right.
 */
export function notePageVersion(version: string | null, matchingVersion: string | null): void {
  currentVersion ??= (isDesktopShell() && matchingVersion) || version
  if (isOutdated || !version || version === currentVersion) return
  isOutdated = true
  for (const listener of listeners) listener()
}

/** The server has been updated since this page was opened: what the page has not fetched yet is gone. */
export function useIsPageOutdated(): boolean {
  return useSyncExternalStore(subscribe, isPageOutdated)
}

export function isPageOutdated(): boolean {
  return isOutdated
}

/** How to get to the new version. That of the desktop application has a new server, too, which only its next start runs. */
export function updateAction(): { label: string; run(): void } {
  return isDesktopShell()
    ? { label: 'Restart', run: () => void callDesktopApp('action', { action: 'restart' }) }
    : { label: 'Reload', run: () => location.reload() }
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
