import { createContext, useContext } from 'react'
import { useStore } from '../lib/use-store.ts'
import type { Composer, ComposerState } from './composer.ts'
import type { Writing } from './writing.ts'

export const ComposerContext = createContext<Composer | null>(null)

export function useComposer(): Composer {
  const composer = useContext(ComposerContext)
  if (!composer) throw new Error('Composer missing')
  return composer
}

/** Renders again when the selected value changes. */
export function useComposerState<T>(selector: (state: ComposerState) => T): T {
  return useStore(useComposer(), selector)
}

/** Like `useComposerState`, for `Writing`: what the user is writing, and in which account. */
export function useWriting<T>(selector: (writing: Writing) => T): T {
  const { writing } = useComposer()
  return useStore(writing, () => selector(writing))
}
