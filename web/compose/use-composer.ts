import { createContext, useContext, useSyncExternalStore } from 'react'
import type { Composer, ComposerState } from './composer.ts'

export const ComposerContext = createContext<Composer | null>(null)

export function useComposer(): Composer {
  const composer = useContext(ComposerContext)
  if (!composer) throw new Error('Composer missing')
  return composer
}

/** Renders again when what the selector gives has changed. */
export function useComposerState<T>(selector: (state: ComposerState) => T): T {
  const composer = useComposer()
  return useSyncExternalStore(composer.subscribe, () => selector(composer.state))
}
