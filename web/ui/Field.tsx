import type { ComponentProps, ReactNode } from 'react'

interface FieldProps {
  label: ReactNode
  /** The control. Give it an `aria-label` if the label alone isn't clear enough for screen readers. */
  children: ReactNode
}

/** A control with a label above it. */
export function Field({ label, children }: FieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is inside
    <label className="field">
      <span>{label}</span>
      {children}
    </label>
  )
}

/** A check box with a label next to it. */
export function CheckField({ label, className = '', ...input }: { label: ReactNode } & ComponentProps<'input'>) {
  return (
    <label className={`check-field ${className}`.trimEnd()}>
      <input {...input} type="checkbox" />
      {label}
    </label>
  )
}
