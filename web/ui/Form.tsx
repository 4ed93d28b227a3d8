import type { ComponentProps } from 'react'

interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  onSubmit(): void
}

/** The fields of a dialog. Its button stands in the footer and names the form by its id. */
export function Form({ onSubmit, className = '', ...form }: FormProps) {
  return (
    <form
      {...form}
      className={`form ${className}`.trimEnd()}
      onSubmit={(event) => {
        event.preventDefault()
        // React hands it on to the form that the dialog was opened from.
        event.stopPropagation()
        onSubmit()
      }}
    />
  )
}
