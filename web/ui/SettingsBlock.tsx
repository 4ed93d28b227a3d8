/*
 * Frames a group of settings as a section with a heading and an optional badge for its scope.
 */
import { type ReactNode, useId } from 'react'
import './settings-row.css'

type SettingsScope = 'server' | 'device'

/**
 * The scope is also a CSS class, so renaming one affects the stylesheet.
 */
function SettingsScopeBadge({ value }: { value: SettingsScope }) {
  return <span className={`settings-scope ${value}`}>{value === 'server' ? 'Mail server' : 'This device'}</span>
}

interface SettingsBlockProps {
  title: string
  scope?: SettingsScope
  className?: string
  children: ReactNode
}

export function SettingsBlock({ title, scope, className = '', children }: SettingsBlockProps) {
  // The id belongs to the span with the title, which keeps the text of the badge out of the
  // section's accessible name.
  const id = useId()
  return (
    <section className={`settings-block ${className}`.trimEnd()} aria-labelledby={id}>
      <h3 className="settings-group-title">
        <span id={id}>{title}</span>
        {scope && <SettingsScopeBadge value={scope} />}
      </h3>
      <div className="settings-group">{children}</div>
    </section>
  )
}
