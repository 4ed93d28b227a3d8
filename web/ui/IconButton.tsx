import type { ComponentProps } from 'react'
import { Icon, type IconProps } from './Icon.tsx'

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'name' | 'children' | 'aria-label'> {
  name: IconProps['name']
  label: string
  description?: string
  action?: string
}

/** A button that shows only an icon. Whatever else a button takes (`aria-pressed`, `ref`, another `title`) goes through. */
export function IconButton({ name, label, description, action = name, className = '', ...button }: IconButtonProps) {
  return (
    <button
      type="button"
      title={label}
      {...button}
      className={`icon-btn ${className}`.trimEnd()}
      data-action={action}
      aria-label={label}
      aria-description={description}
    >
      <Icon name={name} />
    </button>
  )
}
