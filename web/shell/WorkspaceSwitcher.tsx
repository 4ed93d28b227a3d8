/*
 * Renders one button for each workspace and marks the current section's button for assistive
 * technology. A click changes the section through the workspace's navigation, and the new section
 * then comes back through useSection.
 */
import { Icon } from '../ui/Icon.tsx'
import { useShellSlots } from '../ui/ShellSlot.tsx'
import { useSection, useWorkspace } from '../workspace/use-workspace.ts'
import { useSectionFocus } from './use-section-focus.ts'
import { WORKSPACES } from './workspaces.ts'
import './workspace-switcher.css'

export function WorkspaceSwitcher() {
  const section = useSection()
  const currentButton = useSectionFocus()
  const { navigation } = useWorkspace()
  const slots = useShellSlots()
  // A single workspace leaves nothing to switch. This return has to follow the hooks, which React
  // needs in the same order on every render.
  if (WORKSPACES.length < 2) return null
  return (
    <nav className="concept-apps" aria-label="Applications">
      {WORKSPACES.map(({ id, name, icon }) => (
        <button
          key={id}
          ref={id === section ? currentButton : undefined}
          type="button"
          data-app={id}
          aria-label={name}
          aria-current={id === section ? 'page' : undefined}
          onClick={() => {
            navigation.show(id)
            slots?.closeNavigation()
          }}
        >
          <span className="concept-app-icon">
            <Icon name={icon} />
          </span>
          {name}
        </button>
      ))}
    </nav>
  )
}
