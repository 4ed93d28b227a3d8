import { useSyncExternalStore } from 'react'

/** Returns the topmost modal dialog, or the body. Everything outside of it is inert. */
export function useTopModal(): HTMLElement {
  return useSyncExternalStore(subscribeToModals, topModal)
}

export function topModal(): HTMLElement {
  return [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1) ?? document.body
}

export function subscribeToModals(listener: () => void): () => void {
  const observer = new MutationObserver(listener)
  observer.observe(document.body, { subtree: true, attributeFilter: ['open'] })
  return () => observer.disconnect()
}
