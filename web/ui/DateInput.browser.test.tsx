import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { DateInput } from './DateInput.tsx'

test('marks an empty field, where Safari would show the current date', async () => {
  const input = (value: string) => <DateInput type="date" aria-label="Start" value={value} onChange={() => {}} />
  const { getByLabelText, rerender } = await render(input(''))
  await expect.element(getByLabelText('Start')).toHaveAttribute('data-empty')
  await rerender(input('2031-03-03'))
  await expect.element(getByLabelText('Start')).not.toHaveAttribute('data-empty')
})
