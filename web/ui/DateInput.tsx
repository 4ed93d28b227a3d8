import { type ComponentProps, useLayoutEffect, useRef, useState } from 'react'

type DateInputProps = Omit<ComponentProps<'input'>, 'onChange'> & {
  type: 'date' | 'datetime-local'
  value: string
  /** Whether the user can remove the date. */
  isOptional?: boolean
  /** Called with complete dates, and with an empty one if it is optional. */
  onChange(event: { target: Pick<HTMLInputElement, 'value' | 'validity'> }): void
}

/**
 * An input for a date. It may contain a day that doesn't exist, such as June 31, for which browsers return an empty
 * value. The old date must not replace that while somebody types, and not in a form either, which would save it.
 */
export function DateInput({ type, value, isOptional = false, onChange, ...props }: DateInputProps) {
  const input = useRef<HTMLInputElement>(null)
  // React would also write each value into the attribute. Then Firefox forgets an incomplete date.
  const [firstValue] = useState(value)
  const showValue = (isTyping: boolean) => {
    const { current } = input
    if (!current) return
    const shownValue = isTyping ? completeYear(current.value) : current.value
    if (![shownValue, `${shownValue}:00`].includes(value)) current.value = value
  }
  const finish = ({ required, validity }: HTMLInputElement) => !(required && validity.badInput) && showValue(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new type changes the value
  useLayoutEffect(() => showValue(true), [type, value])
  return (
    <input
      {...props}
      ref={input}
      type={type}
      defaultValue={firstValue}
      data-empty={value === '' || undefined}
      onChange={({ target: { value, validity } }) => {
        if (isOptional || value !== '') onChange({ target: { value: completeYear(value), validity } })
      }}
      onKeyDown={({ key, currentTarget }) => key === 'Enter' && finish(currentTarget)}
      onBlur={({ currentTarget }) => finish(currentTarget)}
    />
  )
}

/** People type "27" for 2027, but browsers take that for a year of the first century. */
function completeYear(date: string): string {
  return date.replace(/^00(?=[1-9])/, '20')
}
