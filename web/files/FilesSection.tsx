import { useState } from 'react'
import { lazyComponent } from '../ui/LazyComponent.tsx'
import { workspaceScope } from '../workspace/account.ts'
import type { WorkspaceCommands } from '../workspace/workspace-commands.ts'
import { useDeferredCommands } from '../workspace/use-deferred-commands.ts'
import { useSection, useSource } from '../workspace/use-workspace.ts'
import type { Files } from './files-store.ts'

const FilesWorkspace = lazyComponent(
  () => import('./FilesWorkspace.tsx').then((part) => part.FilesWorkspace),
  'Loading files...',
)

/** The files: there from the first visit on, and for other parts of the page that want an account shown. */
export function FilesSection() {
  const shown = useSection() === 'files'
  const source = useSource()
  const scope = workspaceScope(source)
  const wanted = useDeferredCommands('files', source.files?.accounts.length ? source.files : undefined, offers)
  const [visited, setVisited] = useState(shown)
  if (shown && !visited) setVisited(true)
  if (!visited) return null
  return (
    <div className="files-host" hidden={!shown}>
      <FilesWorkspace key={scope || 'demo'} wanted={wanted} />
    </div>
  )
}

const offers = (want: (wish: (files: Files) => void) => void): Partial<WorkspaceCommands> => ({
  openFiles: (accountId) => want((shown) => shown.showAccount(accountId)),
})
