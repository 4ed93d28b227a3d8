import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'

interface ToolButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'aria-label'> {
  icon: LucideIcon
  label: string
}

/** A button of the editor. Its icons are loaded only with the editor, and clicking it keeps the text selected. */
export function ToolButton({ icon: Icon, label, title = label, ...button }: ToolButtonProps) {
  return (
    <button
      type="button"
      {...button}
      title={title}
      className="icon-btn"
      aria-label={label}
      aria-description={title === label ? '' : undefined}
      onMouseDown={(event) => event.preventDefault()}
    >
      <Icon className="icon" strokeWidth={1.8} aria-hidden="true" />
    </button>
  )
}
