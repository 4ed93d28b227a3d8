import { useState } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { DateInput } from './DateInput.tsx'

function Period() {
  const [[start, end], setPeriod] = useState(['2026-12-31', '2026-12-31'])
  return (
    <>
      <DateInput
        type="date"
        aria-label="Start"
        value={start!}
        onChange={({ target: { value } }) => setPeriod([value, value])}
      />
      <DateInput
        type="date"
        aria-label="End"
        required
        min={start!}
        value={end!}
        onChange={({ target: { value } }) => setPeriod([start!, value])}
      />
    </>
  )
}

test('marks an empty field, where Safari would show the current date', async () => {
  const input = (value: string) => <DateInput type="date" aria-label="Start" value={value} onChange={() => {}} />
  const { getByLabelText, rerender } = await render(input(''))
  await expect.element(getByLabelText('Start')).toHaveAttribute('data-empty')
  await rerender(input('2031-03-03'))
  await expect.element(getByLabelText('Start')).not.toHaveAttribute('data-empty')
})

test('a year of two digits is one of this century', async () => {
  const { getByLabelText } = await render(<Period />)
  const [start, end] = [getByLabelText('Start'), getByLabelText('End')]
  start.element().focus()
  await userEvent.keyboard('031727')
  // Leaving the first field must not change the second one, which would lose the focus.
  await end.click({ position: { x: 8, y: 8 } })
  await userEvent.keyboard('031827{Enter}')
  await expect.element(start).toHaveValue('2027-03-17')
  await expect.element(end).toHaveValue('2027-03-18')
  // There is no February 30. Enter must not save the old date instead.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}0230{Enter}')
  await expect.element(end).toHaveValue('')
})
