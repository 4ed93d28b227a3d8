/*
 * Checks in a real browser how file text scrolls sideways and which way its lines run.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { FileText } from './FileText.tsx'

test('keeps a swipe at the edge of long lines from moving what is around them', async () => {
  const screen = await render(
    <div style={{ width: 400, overflow: 'auto' }}>
      <div style={{ width: 600 }}>
        <FileText label="Prices" text={'Roof;12;'.repeat(200)} wrap={false} />
      </div>
    </div>,
  )
  const text = screen.getByRole('region', { name: 'Prices' })
  const around = screen.container.firstElementChild!
  // Starting at 50 leaves the outer box room to move both ways, so a swipe that leaked through in
  // either direction would change the number checked at the end.
  around.scrollLeft = 50
  await userEvent.wheel(text, { delta: { x: -40 } })
  await userEvent.wheel(text, { delta: { x: 40 } })
  await expect.poll(() => text.element().scrollLeft).toBe(40)
  expect(around.scrollLeft).toBe(50)
})

test('shows Hebrew lines from right to left', async () => {
  const screen = await render(<FileText text="שלום!" />)
  const text = screen.getByText('שלום').element().firstChild!
  // Measures the first letter and the exclamation mark. The mark has no direction of its own, so
  // it lands left of the word only if the line as a whole runs right to left.
  const [start, end] = [0, 4].map((position) => {
    const range = new Range()
    range.setStart(text, position)
    range.setEnd(text, position + 1)
    return range.getBoundingClientRect()
  })
  expect(end!.left).toBeLessThan(start!.left)
})
