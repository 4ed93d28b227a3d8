import { CLASS } from './class-names.ts'
import { Icon, type IconName } from './Icon.tsx'

interface NavigationEntryProps {
  icon: IconName
  name: string
  disabled?: boolean
  /** It names what is shown. */
  selected?: boolean
  /** What waits there; it has a dot then. */
  attention?: string
  onOpen(): void
}

/** A line of the navigation that only leads somewhere. */
export function NavigationEntry({ icon, name, disabled, selected = false, attention, onOpen }: NavigationEntryProps) {
  const classes = [CLASS.navigationItem, selected && CLASS.selected, attention && 'has-sharing-updates']
  return (
    <div className="nav-row">
      <button
        type="button"
        className={classes.filter(Boolean).join(' ')}
        aria-description={attention}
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
