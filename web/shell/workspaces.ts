import type { WorkspaceSection } from '../mail/store/record.ts'
import type { IconName } from '../ui/Icon.tsx'

interface Workspace {
  id: WorkspaceSection
  name: string
  icon: IconName
}

/** The sections of the page, in the order of the switcher. */
export const WORKSPACES: Workspace[] = [{ id: 'mail', name: 'Mail', icon: 'mail' }]

export const WORKSPACE_STYLES = [
  'lucent',
  'vector',
  'ember',
  'aperture',
  'alloy',
  'blend',
  'fernhold',
  'tavro',
] as const

export type WorkspaceStyle = (typeof WORKSPACE_STYLES)[number] | 'classic'

export const WORKSPACE_STYLE_TITLES: Record<WorkspaceStyle, string> = {
  lucent: 'Lucent',
  vector: 'Vector',
  ember: 'Ember',
  aperture: 'Aperture',
  alloy: 'Alloy',
  blend: 'Glass + Depth',
  fernhold: 'Fernhold Night',
  tavro: 'Tavro Depth',
  classic: 'Classic',
}

export function isWorkspaceStyle(value: string | null): value is WorkspaceStyle {
  return value !== null && Object.hasOwn(WORKSPACE_STYLE_TITLES, value)
}
