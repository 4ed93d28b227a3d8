import { useEffect, useState } from 'react'
import type { WorkspaceSection } from './navigation.ts'
import { useWorkspace } from './use-workspace.ts'
import type { WorkspaceCommands } from './workspace-commands.ts'

type Wanted<Part> = (part: Part) => void

/**
 * What somebody wants a section to show, which need not be there yet. `offers` makes the ways to ask for it; they are
 * offered while there is a `source`.
 */
export function useDeferredCommands<Part>(
  section: WorkspaceSection,
  source: unknown,
  offers: (want: (wish: Wanted<Part>) => void) => Partial<WorkspaceCommands>,
): Wanted<Part> | undefined {
  const { commands, navigation } = useWorkspace()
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
    commands.set(offered)
    return () => {
      commands.set(Object.fromEntries(Object.keys(offered).map((name) => [name, undefined])))
      setWanted(undefined)
    }
  }, [source, offers, section, commands, navigation])
  return wanted
}
