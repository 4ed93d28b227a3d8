import { useSyncExternalStore } from 'react'
import { ImageTrust, type ImageTrustSource, imagePermission } from './image-trust.ts'

const accounts = new Map<string, ImageTrust>()

/** One for each account, so that the next message of a checked account shows its images at once. */
function imageTrustOf(scope: string, source?: ImageTrustSource): ImageTrust {
  const known = accounts.get(scope)
  if (known && known.source === source) return known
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
