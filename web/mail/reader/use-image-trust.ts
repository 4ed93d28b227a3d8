/*
 * Keeps one `ImageTrust` per scope outside React and subscribes components to it, so that a change
 * reaches each reader using that scope.
 */
import { useSyncExternalStore } from 'react'
import { ImageTrust, type ImageTrustSource, imagePermission } from './image-trust.ts'

const accounts = new Map<string, ImageTrust>()

/** Shared by all messages of an account, so that the next one can show its images immediately. */
function imageTrustOf(scope: string, source?: ImageTrustSource): ImageTrust {
  const existing = accounts.get(scope)
  // Another source gets a new object that replaces the old one. The same pair must return the same
  // object, or each render would subscribe anew.
  if (existing && existing.source === source) return existing
  const trust = new ImageTrust(scope, source)
  accounts.set(scope, trust)
  return trust
}

export function useImageTrust(scope: string, source?: ImageTrustSource) {
  const trust = imageTrustOf(scope, source)
  const state = useSyncExternalStore(trust.subscribe, trust.read)
  return {
    ...state,
    supported: trust.supported,
    writable: trust.writable,
    refresh: trust.refresh,
    change: trust.change.bind(trust),
    save: trust.save.bind(trust),
    permission: (address: string) => imagePermission(state, address),
  }
}
