/*
 * Renders the line without any props and expects an element with the role `status` even though it
 * has no text.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { StatusLine } from './StatusLine.tsx'

test('an empty status line exists for screen readers, which then announce its text', async () => {
  const screen = await render(<StatusLine />)
  await expect.element(screen.getByRole('status')).toBeInTheDocument()
})
