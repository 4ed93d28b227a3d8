import { useEffect, useState } from 'react'
import type { WorkspaceSection } from './navigation.ts'
import { useWorkspace } from './use-workspace.ts'
import type { WorkspaceCommands } from './workspace-commands.ts'

/** Runs with the store of a section, such as `Calendar`. */
type Command<SectionStore> = (store: SectionStore) => void

/**
 * Offers commands that a section can only carry out once it is mounted. `createCommands` receives `defer`, which
 * switches to the section and keeps the command until then. Returns the pending command for the section to run. The
 * commands are available while there is a `source`.
 */
export function useDeferredCommands<SectionStore>(
  section: WorkspaceSection,
  source: unknown,
  createCommands: (defer: (command: Command<SectionStore>) => void) => Partial<WorkspaceCommands>,
): Command<SectionStore> | undefined {
  const { commands, navigation } = useWorkspace()
  const [pending, setPending] = useState<Command<SectionStore>>()
  useEffect(() => {
    if (!source) return
    const deferredCommands = createCommands((command) => {
      let isPending = true
      // Run it only once, because the section of another account may be mounted next.
      setPending(() => (store: SectionStore) => {
        if (isPending) command(store)
        isPending = false
      })
      navigation.show(section)
    })
    commands.set(deferredCommands)
    return () => {
      commands.set(Object.fromEntries(Object.keys(deferredCommands).map((name) => [name, undefined])))
      setPending(undefined)
    }
  }, [source, createCommands, section, commands, navigation])
  return pending
}
