import type { ReactNode } from 'react'
import { Icon } from './Icon.tsx'

interface NavigationHeadingProps {
  /** In the plural: "mailboxes". */
  name: string
  open: boolean
  title?: string
  onToggle(): void
  /** Shown inside the button. */
  badge?: ReactNode
  /** What stands beside it. */
  children?: ReactNode
}

/** The title of a part of the navigation, which folds it. */
export function NavigationHeading({ name, open, title, onToggle, badge, children }: NavigationHeadingProps) {
  return (
    <div className="nav-heading">
      <button
        type="button"
        aria-label={`${open ? 'Collapse' : 'Expand'} ${name}`}
        aria-expanded={open}
        title={title}
        onClick={onToggle}
      >
        {name.toUpperCase()}
        <Icon name={open ? 'chevron-down' : 'chevron-right'} />
        {badge}
      </button>
      {children}
    </div>
  )
}
