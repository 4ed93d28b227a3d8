/*
 * Checks the guest list's stylesheet in a browser, where text is really laid out.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import './event-dialog.css'

test('phones show the whole address of a guest', async () => {
  const screen = await render(
    <ul className="event-people" style={{ width: 320 }}>
      <li>booking.confirmation@notifications.railways.example</li>
    </ul>,
  )
  const list = screen.getByRole('list').element()
  // A `scrollWidth` above `clientWidth` would mean that the address overflows sideways.
  expect(list.scrollWidth).toBeLessThanOrEqual(list.clientWidth)
})
