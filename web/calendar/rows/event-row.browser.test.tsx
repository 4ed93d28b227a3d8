import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import './event-row.css'

test('phones show the whole name of a calendar that consists of an address', async () => {
  const screen = await render(
    <button type="button" className="event-row" style={{ width: 264 }}>
      <time>9:00</time>
      <strong>Dentist</strong>
      <small>Calendar (katarzyna.wisniewska.1948@example.org)</small>
    </button>,
  )
  const row = screen.getByRole('button').element()
  expect(row.scrollWidth).toBeLessThanOrEqual(row.clientWidth)
})
