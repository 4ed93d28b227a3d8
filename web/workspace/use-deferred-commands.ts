import { useEffect, useState } from 'react'
import type { WorkspaceSection } from './navigation.ts'
import { useWorkspace } from './use-workspace.ts'
import type { WorkspaceCommands } from './workspace-commands.ts'

type Command<Part> = (part: Part) => void

/**
 * Offers commands that a section can only carry out once it is mounted. `createCommands` receives `defer`, which
 * switches to the section and keeps the command until then. Returns the pending command for the section to run. The
 * commands are available while there is a `source`.
 */
export function useDeferredCommands<Part>(
  section: WorkspaceSection,
  source: unknown,
  createCommands: (defer: (command: Command<Part>) => void) => Partial<WorkspaceCommands>,
): Command<Part> | undefined {
  const { commands, navigation } = useWorkspace()
  const [pending, setPending] = useState<Command<Part>>()
  useEffect(() => {
    if (!source) return
    const deferredCommands = createCommands((command) => {
      let isPending = true
      // Run it only once, because the section of another account may be mounted next.
      setPending(() => (part: Part) => {
        if (isPending) command(part)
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
