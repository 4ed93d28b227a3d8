import { CLASS } from './class-names.ts'
import { Icon, type IconName } from './Icon.tsx'

interface NavigationEntryProps {
  icon: IconName
  name: string
  disabled?: boolean
  /** Whether this entry is currently shown. */
  selected?: boolean
  /** Describes what is new there. The entry then has a dot. */
  attention?: string
  onOpen(): void
}

/** An entry in the navigation. */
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
        <span title={name} dir="auto">
          {name}
        </span>
      </button>
    </div>
  )
}
