import { type ChangeEvent, type ComponentProps, useState } from 'react'

type DateInputProps = ComponentProps<'input'> & {
  type: 'date' | 'datetime-local'
  value: string
  /** Called only with complete dates. */
  onChange(event: ChangeEvent<HTMLInputElement>): void
}

/**
 * An input for a date. While somebody types, it may contain a day that doesn't exist, such as February 30, for which
 * browsers return an empty value. The old date must not replace that before the input is left.
 */
export function DateInput({ value, onChange, ...props }: DateInputProps) {
  const [isIncomplete, setIsIncomplete] = useState(false)
  return (
    <input
      {...props}
      value={isIncomplete ? '' : value}
      onChange={(event) => {
        const isEmpty = event.target.value === ''
        setIsIncomplete(isEmpty)
        if (!isEmpty) onChange(event)
      }}
      onBlur={() => setIsIncomplete(false)}
    />
  )
}
