import { createContext, useContext, useSyncExternalStore } from 'react'
import type { MailController } from './store/mail-controller.ts'

export interface ReadableMailStore {
  /** Returns the current controller. */
  read(): MailController
  subscribe(listener: () => void): () => void
}

/** Contains the store, which stays the same while the workspace is mounted. */
export const MailControllerContext = createContext<ReadableMailStore | null>(null)

const wholeController = (mail: MailController) => mail

/** The whole controller. With a selector, a component renders again only when the selected value changes. */
export function useMail(): MailController
/** The selector must return the same object for the same state: a field, or a primitive value. */
export function useMail<T>(selector: (mail: MailController) => T): T
export function useMail(selector: (mail: MailController) => unknown = wholeController): unknown {
  const store = useStore()
  return useSyncExternalStore(store.subscribe, () => selector(store.read()))
}

/** For event handlers that need the controller only when they run. The component doesn't render when it changes. */
export function useMailReader(): () => MailController {
  return useStore().read
}

function useStore(): ReadableMailStore {
  const store = useContext(MailControllerContext)
  if (!store) throw new Error('Mail provider missing')
  return store
}
