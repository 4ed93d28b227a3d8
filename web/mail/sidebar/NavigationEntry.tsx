/*
 * Renders a single navigation button with an icon and a name, which is also its tooltip because a
 * long name may be cut off.
 */
import { CLASS } from '../../ui/class-names.ts'
import { Icon, type IconName } from '../../ui/Icon.tsx'

interface NavigationEntryProps {
  icon: IconName
  name: string
  disabled?: boolean
  onOpen(): void
}

/** A line of the navigation that only leads somewhere. */
export function NavigationEntry({ icon, name, disabled, onOpen }: NavigationEntryProps) {
  return (
    <div className="nav-row">
      <button type="button" className={CLASS.navigationItem} disabled={disabled} onClick={onOpen}>
        <Icon name={icon} />
        <span title={name}>{name}</span>
      </button>
    </div>
  )
}
