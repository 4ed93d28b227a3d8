import { useState } from 'react'
import { lazyPart } from '../ui/LazyPart.tsx'
import { workspaceScope } from '../workspace/account.ts'
import { useSection, useSource } from '../workspace/use-workspace.ts'

const FilesWorkspace = lazyPart(
  () => import('./FilesWorkspace.tsx').then((part) => part.FilesWorkspace),
  'Loading files...',
)

/** The files: there from the first visit on. */
export function FilesSection() {
  const shown = useSection() === 'files'
  const scope = workspaceScope(useSource())
  const [visited, setVisited] = useState(shown)
  if (shown && !visited) setVisited(true)
  if (!visited) return null
  return (
    <div className="files-host" hidden={!shown}>
      <FilesWorkspace key={scope || 'demo'} />
    </div>
  )
}
