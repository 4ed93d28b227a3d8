import type { ComponentProps } from 'react'
import { Icon, type IconProps } from './Icon.tsx'

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'name' | 'children' | 'aria-label'> {
  name: IconProps['name']
  label: string
  description?: string
  action?: string
  /** The keyboard shortcut. */
  shortcut?: string
}

/**
 * A button with only an icon. Also accepts all other properties of a button, such as `aria-pressed`, `ref` or another
 * `title`.
 */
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
      // Otherwise screen readers would read a tooltip that is the same as the label twice.
      aria-description={description ?? (title === label ? '' : undefined)}
    >
      <Icon name={name} />
    </button>
  )
}
