import type { ReactNode } from 'react'
import { Icon } from './Icon.tsx'

interface NavigationHeadingProps {
  /** A plural: "mailboxes". */
  name: string
  open: boolean
  title?: string
  onToggle(): void
  /** Shown inside the button. */
  badge?: ReactNode
  /** Shown next to the button. */
  children?: ReactNode
}

/** A heading in the navigation that expands and collapses its group. */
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
