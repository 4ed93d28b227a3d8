import type { ComponentProps } from 'react'

interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  onSubmit(): void
}

/** The form of a dialog. Its submit button is in the footer and refers to the form by its id. */
export function Form({ onSubmit, className = '', ...form }: FormProps) {
  return (
    <form
      {...form}
      className={`form ${className}`.trimEnd()}
      onSubmit={(event) => {
        event.preventDefault()
        // React also passes events to the form that the dialog was opened from.
        event.stopPropagation()
        onSubmit()
      }}
    />
  )
}
