import type { ComponentProps } from 'react'

interface FormProps extends Omit<ComponentProps<'form'>, 'onSubmit'> {
  onSubmit(): void
}

/** The fields of a dialog. Its button stands in the footer and names the form by its id. */
export function Form({ onSubmit, ...form }: FormProps) {
  return (
    <form
      {...form}
      onSubmit={(event) => {
        event.preventDefault()
        // React hands it on to the form that the dialog was opened from.
        event.stopPropagation()
        onSubmit()
      }}
    />
  )
}
