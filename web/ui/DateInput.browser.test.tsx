/*
 * Checks two behaviors of the date field that work around Safari: the marker for an empty value,
 * and the notification about the focus.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { DateInput } from './DateInput.tsx'

test('marks an empty field, where Safari would show the current date', async () => {
  const input = (value: string) => <DateInput type="date" aria-label="Start" value={value} onChange={() => {}} />
  const { getByLabelText, rerender } = await render(input(''))
  await expect.element(getByLabelText('Start')).toHaveAttribute('data-empty')
  // Updates the same field, so this also covers the removal of the marker.
  await rerender(input('2031-03-03'))
  await expect.element(getByLabelText('Start')).not.toHaveAttribute('data-empty')
})

test('notices the focus in Safari, which often omits "focusin"', async () => {
  const onFocus = vi.fn()
  const { getByLabelText } = await render(
    <DateInput type="date" aria-label="Start" value="" onChange={() => {}} onFocus={onFocus} />,
  )
  // Sends "focus" without the "focusin" that React listens to, so only the native listener of the
  // component can notice it.
  getByLabelText('Start').element().dispatchEvent(new FocusEvent('focus'))
  expect(onFocus).toHaveBeenCalledOnce()
})
