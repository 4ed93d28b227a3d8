import { useSyncExternalStore } from 'react'
import { askDesktop, isDesktopShell } from './desktop-shell.ts'

const followers = new Set<() => void>()
let own: string | null = null
let updated = false

/**
 * Each answer of the server names its page. The first one that this page heard is its own, unless the desktop application
 * still runs the server of the one before: then only its next start puts that right.
 */
export function hearPageVersion(version: string | null, fitting: string | null): void {
  own ??= (isDesktopShell() && fitting) || version
  if (updated || !version || version === own) return
  updated = true
  for (const tell of followers) tell()
}

/** The server has been updated since this page was opened: what the page has not fetched yet is gone. */
export function useIsOutdated(): boolean {
  return useSyncExternalStore(follow, isPageOutdated)
}

export function isPageOutdated(): boolean {
  return updated
}

/** How to get to the new version. That of the desktop application has a new server, too, which only its next start runs. */
export function renewal(): { label: string; renew(): void } {
  return isDesktopShell()
    ? { label: 'Restart', renew: () => void askDesktop('action', { action: 'restart' }) }
    : { label: 'Reload', renew: () => location.reload() }
}

function follow(tell: () => void): () => void {
  followers.add(tell)
  return () => followers.delete(tell)
}
