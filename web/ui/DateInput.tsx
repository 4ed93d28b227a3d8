import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react'

type DateInputProps = Omit<ComponentProps<'input'>, 'onChange'> & {
  type: 'date' | 'datetime-local'
  value: string
  /** Whether the user can remove the date. */
  isOptional?: boolean
  /** Called with complete dates, and with an empty one if it is optional. */
  onChange(event: { target: HTMLInputElement }): void
}

/**
 * An input for a date. While somebody types, it may contain a day that doesn't exist, such as February 30, for which
 * browsers return an empty value. The old date must not replace that before the input is left.
 */
export function DateInput({ type, value, isOptional = false, onChange, ...props }: DateInputProps) {
  const input = useRef<HTMLInputElement>(null)
  // React would also write each value into the attribute. Then Firefox forgets an incomplete date.
  const [firstValue] = useState(value)
  const showValue = () => {
    const { current } = input
    const isShown = current && [current.value, `${current.value}:00`].includes(value)
    if (current && !isShown) current.value = value
  }
  /** People type "27" for 2027, but browsers take that for a year of the first century. */
  const completeYear = (field: HTMLInputElement) => {
    if (!/^00[1-9]/.test(field.value)) return
    field.value = field.value.replace('00', '20')
    onChange({ target: field })
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new type changes the value
  useLayoutEffect(showValue, [type, value])
  return (
    <input
      {...props}
      ref={input}
      type={type}
      defaultValue={firstValue}
      data-empty={value === '' || undefined}
      onChange={(event) => (isOptional || event.target.value !== '') && onChange(event)}
      onKeyDown={({ key, currentTarget }) => key === 'Enter' && completeYear(currentTarget)}
      onBlur={({ currentTarget }) => {
        completeYear(currentTarget)
        showValue()
      }}
    />
  )
}
