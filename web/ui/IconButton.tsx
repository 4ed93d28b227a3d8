import type { ComponentProps } from 'react'
import { Icon, type IconProps } from './Icon.tsx'

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'name' | 'children' | 'aria-label'> {
  name: IconProps['name']
  label: string
  description?: string
  action?: string
  /** The key that does the same. */
  shortcut?: string
}

/** A button that shows only an icon. Whatever else a button takes (`aria-pressed`, `ref`, another `title`) goes through. */
export function IconButton(props: IconButtonProps) {
  const { name, label, title = label, description, shortcut, action = name, className = '', ...button } = props
  return (
    <button
      type="button"
      {...button}
      title={shortcut ? `${title} (${shortcut})` : title}
      aria-keyshortcuts={shortcut}
      className={`icon-btn ${className}`.trimEnd()}
      data-action={action}
      aria-label={label}
      // A tooltip that repeats the label would be read out after it.
      aria-description={description ?? (title === label ? '' : undefined)}
    >
      <Icon name={name} />
    </button>
  )
}
