import { type ComponentProps, useState } from 'react'

interface ComponentInputProps extends Pick<ComponentProps<'input'>, 'aria-label'> {
  value: string
  onChange(value: string): void
}

/** Edits a component of a name or address. Phones store streets with several lines, which need a text area. */
export function ComponentInput({ onChange, ...field }: ComponentInputProps) {
  const [isMultiline] = useState(field.value.includes('\n'))
  const props = { ...field, maxLength: 2000 }
  return isMultiline ? (
    <textarea rows={3} {...props} onChange={(event) => onChange(event.target.value)} />
  ) : (
    <input type="text" {...props} onChange={(event) => onChange(event.target.value)} />
  )
}
