/*
 * Delays loading the files workspace until the section is first visible, and afterwards only hides
 * it, so that its state survives a change of section. Commands from other sections are handed to
 * the workspace as functions that receive its store.
 */
import { useState } from 'react'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { workspaceScope } from '../workspace/account.ts'
import { useDeferredCommands } from '../workspace/use-deferred-commands.ts'
import { useSection, useSource } from '../workspace/use-workspace.ts'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'
import type { Files } from './files-store.ts'

const FilesWorkspace = lazyComponent(
  () => import('./FilesWorkspace.tsx').then((module) => module.FilesWorkspace),
  'Loading files...',
)

/** The files section. It is mounted when the user or another section first opens it. */
export function FilesSection() {
  const isVisible = useSection() === 'files'
  const source = useSource()
  // Serves as the key of the workspace, so another scope mounts a new one with its own store.
  const scope = workspaceScope(source)
  const deferredCommand = useDeferredCommands(
    'files',
    source.files?.accounts.length ? source.files : undefined,
    createCommands,
  )
  const [visited, setVisited] = useState(isVisible)
  // Setting state while rendering makes React render again at once. The check of `visited`
  // prevents a loop, and nothing sets it back to false.
  if (isVisible && !visited) setVisited(true)
  if (!visited) return null
  return (
    <div className="files-host" hidden={!isVisible}>
      <FilesWorkspace key={scope || 'demo'} command={deferredCommand} />
    </div>
  )
}

const createCommands = (run: (command: (files: Files) => void) => void): Partial<WorkspaceCommands> => ({
  openFiles: (accountId) => run((files) => files.showAccount(accountId)),
})
