/*
 * Renders a list footer 390 pixels wide in a real browser, with its style sheet, and checks that
 * the content stays inside.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import './list-footer.css'

test('the button for more rows fits on a narrow screen', async () => {
  const screen = await render(
    <footer className="list-footer" style={{ width: 390, fontSize: 13 }}>
      <span role="status">1121 events · More events have not loaded yet</span>
      <button type="button">Load more events</button>
      <span>Europe/Berlin</span>
    </footer>,
  )
  // The time zone is last in the markup, so a row that is too long would push it out first.
  const { right } = screen.getByText('Europe/Berlin').element().getBoundingClientRect()
  expect(right).toBeLessThanOrEqual(screen.getByRole('contentinfo').element().getBoundingClientRect().right)
})
