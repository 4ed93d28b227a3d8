/*
 * Renders a row of 280 pixels with the real stylesheet and compares the edges of the address and
 * the button, so an address that is too long for its space fails.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import './settings-row.css'

test('the address of a mailbox ends before the button next to it on phones', async () => {
  const screen = await render(
    <div className="settings-mailbox" style={{ width: 280 }}>
      <span className="settings-label">
        <strong>katarzyna.wisniewska.1948@example.org</strong>
      </span>
      <button type="button">Switch</button>
    </div>,
  )
  const { right } = screen.getByText('katarzyna').element().getBoundingClientRect()
  expect(right).toBeLessThanOrEqual(screen.getByRole('button').element().getBoundingClientRect().left)
})
