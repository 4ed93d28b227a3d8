import type { ReactNode } from 'react'
import { Icon, type IconProps } from './Icon.tsx'
import './empty-state.css'

interface EmptyStateProps {
  icon: IconProps['name']
  title: string
  children?: ReactNode
  role?: 'status' | 'alert'
}

/** Fills a pane that has nothing to show, while it is loading or after an error. */
export function EmptyState({ icon, title, children, role }: EmptyStateProps) {
  return (
    <div className="empty-state" role={role}>
      <span className="empty-state-icon">
        <Icon name={icon} />
      </span>
      <strong>{title}</strong>
      {children}
    </div>
  )
}
