import { useState } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { DateInput } from './DateInput.tsx'

function StartInput() {
  const [value, setValue] = useState('2026-12-31')
  return <DateInput type="date" aria-label="Start" value={value} onChange={({ target }) => setValue(target.value)} />
}

test('marks an empty field, where Safari would show the current date', async () => {
  const input = (value: string) => <DateInput type="date" aria-label="Start" value={value} onChange={() => {}} />
  const { getByLabelText, rerender } = await render(input(''))
  await expect.element(getByLabelText('Start')).toHaveAttribute('data-empty')
  await rerender(input('2031-03-03'))
  await expect.element(getByLabelText('Start')).not.toHaveAttribute('data-empty')
})

test.each(['{Enter}', '{Tab}{Tab}'])('a year of two digits is one of this century, also before %s', async (key) => {
  const { getByLabelText } = await render(<StartInput />)
  getByLabelText('Start').element().focus()
  await userEvent.keyboard(`031727${key}`)
  await expect.element(getByLabelText('Start')).toHaveValue('2027-03-17')
})
