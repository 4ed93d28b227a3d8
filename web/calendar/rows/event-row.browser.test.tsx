/*
 * Checks the stylesheet alone, on hand-written markup with the class names and elements that the
 * rows use, in a box of a phone's width.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import './event-row.css'

test('phones show the whole name of a calendar that contains an address, and of a task that contains a link', async () => {
  const screen = await render(
    <section aria-label="Today" style={{ width: 264 }}>
      <button type="button" className="event-row">
        <time>9:00</time>
        <strong>Dentist</strong>
        <small>Calendar (katarzyna.wisniewska.1948@example.org)</small>
      </button>
      <ul className="task-rows">
        <li>
          <button type="button">
            <span>Fill in https://forms.example/d/1FAIpQLSfZ8hXvK3mWq7Tn2RbYc5JdLg9PuEaHo4iVxCs6BwNk</span>
          </button>
        </li>
      </ul>
    </section>,
  )
  // An unbroken word that sticks out would make `scrollWidth` larger than the 264 pixels of the
  // section.
  expect(screen.getByRole('region').element().scrollWidth).toBe(264)
})
