import type { ComponentProps, ReactNode } from 'react'

interface FieldProps {
  label: ReactNode
  /** The control. Its `aria-label` names it where the words above it are too short for who hears only them. */
  children: ReactNode
}

/** A control with its name above it. */
export function Field({ label, children }: FieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is inside
    <label className="field">
      <span>{label}</span>
      {children}
    </label>
  )
}

/** A check box with its name behind it. */
export function CheckField({ label, className = '', ...input }: { label: ReactNode } & ComponentProps<'input'>) {
  return (
    <label className={`check-field ${className}`.trimEnd()}>
      <input {...input} type="checkbox" />
      {label}
    </label>
  )
}
