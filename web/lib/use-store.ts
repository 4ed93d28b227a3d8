import { useSyncExternalStore } from 'react'
import type { Store } from './store.ts'

/**
 * Renders the component again when the selector's result changes. It should return a field, or a plain value computed
 * from fields.
 */
export function useStore<State extends object, T>(store: Store<State>, selector: (state: State) => T): T {
  return useSyncExternalStore(store.subscribe, () => selector(store.state))
}
