import { createContext, useContext, useSyncExternalStore } from 'react'
import type { MailController } from './store/record.ts'

export interface ReadableMailStore {
  /** The record as it stands. */
  read(): MailController
  subscribe(listener: () => void): () => void
}

/** Holds the store, which stays the same while the workspace shell is mounted. */
export const MailControllerContext = createContext<ReadableMailStore | null>(null)

const everything = (mail: MailController) => mail

/** The whole record; a component that names what it reads renders only when that changes. */
export function useMail(): MailController
/** The selector must give the same object for the same state: a field, or a plain value made from fields. */
export function useMail<T>(selector: (mail: MailController) => T): T
export function useMail(selector: (mail: MailController) => unknown = everything): unknown {
  const store = useStore()
  return useSyncExternalStore(store.subscribe, () => selector(store.read()))
}

/** For handlers, which need the record only when something happens: nothing renders when it changes. */
export function useMailReader(): () => MailController {
  return useStore().read
}

function useStore(): ReadableMailStore {
  const store = useContext(MailControllerContext)
  if (!store) throw new Error('Mail provider missing')
  return store
}
