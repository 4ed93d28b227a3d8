import { useSyncExternalStore } from 'react'
import type { Store } from './store.ts'

/** Renders again when what the selector gives has changed: a field, or a plain value made from fields. */
export function useStore<State extends object, T>(store: Store<State>, selector: (state: State) => T): T {
  return useSyncExternalStore(store.subscribe, () => selector(store.state))
}
