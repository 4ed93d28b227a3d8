import { CLASS } from './class-names.ts'
import { Icon, type IconName } from './Icon.tsx'

interface NavigationEntryProps {
  icon: IconName
  name: string
  disabled?: boolean
  /** It names what is shown. */
  selected?: boolean
  onOpen(): void
}

/** A line of the navigation that only leads somewhere. */
export function NavigationEntry({ icon, name, disabled, selected = false, onOpen }: NavigationEntryProps) {
  return (
    <div className="nav-row">
      <button
        type="button"
        className={selected ? `${CLASS.navigationItem} ${CLASS.selected}` : CLASS.navigationItem}
        aria-current={selected || undefined}
        disabled={disabled}
        onClick={onOpen}
      >
        <Icon name={icon} />
        <span title={name}>{name}</span>
      </button>
    </div>
  )
}
