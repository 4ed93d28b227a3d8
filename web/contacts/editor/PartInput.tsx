import { type ComponentProps, useState } from 'react'

interface PartInputProps extends Pick<ComponentProps<'input'>, 'aria-label'> {
  value: string
  onChange(value: string): void
}

/** A part of a name or an address. Phones write a street in several lines, which an input would join. */
export function PartInput({ onChange, ...field }: PartInputProps) {
  const [hasLines] = useState(field.value.includes('\n'))
  const shared = { ...field, maxLength: 2000 }
  return hasLines ? (
    <textarea rows={3} {...shared} onChange={(event) => onChange(event.target.value)} />
  ) : (
    <input type="text" {...shared} onChange={(event) => onChange(event.target.value)} />
  )
}
