import type { IconName } from '../ui/Icon.tsx'
import type { WorkspaceSection } from '../workspace/navigation.ts'

interface Workspace {
  id: WorkspaceSection
  name: string
  icon: IconName
}

/** The sections of the page, in the order of the switcher. */
export const WORKSPACES: Workspace[] = [{ id: 'mail', name: 'Mail', icon: 'mail' }]
