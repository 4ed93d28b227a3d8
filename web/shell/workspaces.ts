import type { IconName } from '../ui/Icon.tsx'
import type { WorkspaceSection } from '../workspace/navigation.ts'

interface SectionDetails {
  id: WorkspaceSection
  name: string
  icon: IconName
  /** The page title. Undefined for mail, which shows the name of the folder. */
  title?: string
}

/** All sections of the page, in display order. */
export const WORKSPACES: SectionDetails[] = [
  { id: 'mail', name: 'Mail', icon: 'mail' },
  { id: 'calendar', name: 'Calendar', icon: 'calendar-days', title: 'Schedule' },
  { id: 'contacts', name: 'Contacts', icon: 'contact-round', title: 'People' },
  { id: 'files', name: 'Files', icon: 'files', title: 'Library' },
]

export function sectionDetails(section: WorkspaceSection): SectionDetails {
  return WORKSPACES.find(({ id }) => id === section)!
}
