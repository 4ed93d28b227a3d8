import type { IconName } from '../ui/Icon.tsx'
import type { WorkspaceSection } from '../workspace/navigation.ts'

interface Workspace {
  id: WorkspaceSection
  name: string
  icon: IconName
  /** The page title. Undefined for mail, which shows the name of the folder. */
  title?: string
}

/** The sections of the page, in display order. */
export const WORKSPACES: Workspace[] = [
  { id: 'mail', name: 'Mail', icon: 'mail' },
  { id: 'calendar', name: 'Calendar', icon: 'calendar-days', title: 'Schedule' },
  { id: 'contacts', name: 'Contacts', icon: 'contact-round', title: 'People' },
  { id: 'files', name: 'Files', icon: 'files', title: 'Library' },
]

export function workspaceOf(section: WorkspaceSection): Workspace {
  return WORKSPACES.find(({ id }) => id === section)!
}
