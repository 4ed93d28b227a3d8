import { type ChangeEvent, type ComponentProps, useEffect, useLayoutEffect, useRef, useState } from 'react'

type DateInputProps = Omit<ComponentProps<'input'>, 'onFocus'> & {
  type: 'date' | 'datetime-local'
  value: string
  /** Whether the user can remove the date. */
  isOptional?: boolean
  /** Called with complete dates, and with an empty one if it is optional. */
  onChange(event: ChangeEvent<HTMLInputElement>): void
  onFocus?(): void
}

/**
 * An input for a date. It may contain a day that doesn't exist, such as June 31, for which browsers return an empty
 * value. The old date must not replace that while somebody types, and not in a form either, which would save it.
 */
export function DateInput({ type, value, isOptional = false, onChange, onFocus, ...props }: DateInputProps) {
  const input = useRef<HTMLInputElement>(null)
  // React would also write each value into the attribute. Then Firefox forgets an incomplete date.
  const [firstValue] = useState(value)
  const showValue = () => {
    const { current } = input
    const isShown = current && [current.value, `${current.value}:00`].includes(value)
    if (current && !isShown) current.value = value
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new type changes the value
  useLayoutEffect(showValue, [type, value])
  // React listens to "focusin", which Safari omits after Tab and after a click beside the numbers.
  useEffect(() => {
    const { current } = input
    if (!current || !onFocus) return
    current.addEventListener('focus', onFocus)
    return () => current.removeEventListener('focus', onFocus)
  }, [onFocus])
  return (
    <input
      {...props}
      ref={input}
      type={type}
      defaultValue={firstValue}
      data-empty={value === '' || undefined}
      onChange={(event) => (isOptional || event.target.value !== '') && onChange(event)}
      onBlur={({ target: { required, validity } }) => !(required && validity.badInput) && showValue()}
    />
  )
}
