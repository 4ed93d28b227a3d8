import { useEffect, useState } from 'react'
import type { HandOvers } from './hand-overs.ts'
import type { WorkspaceSection } from './navigation.ts'
import { useWorkspace } from './use-workspace.ts'

type Wanted<Part> = (part: Part) => void

/**
 * What somebody wants a section to show, which need not be there yet. `offers` makes the ways to ask for it; they are
 * offered while there is a `source`.
 */
export function useWanted<Part>(
  section: WorkspaceSection,
  source: unknown,
  offers: (want: (wish: Wanted<Part>) => void) => Partial<HandOvers>,
): Wanted<Part> | undefined {
  const { handOvers, navigation } = useWorkspace()
  const [wanted, setWanted] = useState<Wanted<Part>>()
  useEffect(() => {
    if (!source) return
    const offered = offers((wish) => {
      let open = true
      // Once: the section of another account may take the place of this one.
      setWanted(() => (shown: Part) => {
        if (open) wish(shown)
        open = false
      })
      navigation.show(section)
    })
    handOvers.set(offered)
    return () => {
      handOvers.set(Object.fromEntries(Object.keys(offered).map((name) => [name, undefined])))
      setWanted(undefined)
    }
  }, [source, offers, section, handOvers, navigation])
  return wanted
}
