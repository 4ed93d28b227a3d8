/*
 * Runs the menu in a real browser, because both tests depend on actual focus and layout. `Page`
 * plays the caller: it keeps the anchor in its state, shows the menu while there is one, and
 * focuses it on closing only if the menu asks for that. One test follows the focus from key to
 * key, the other measures the box of the open menu.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PopoverMenu } from './PopoverMenu.tsx'

function Page({ style }: { style?: object }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const close = (returnFocus?: boolean) => {
    if (returnFocus) anchor?.focus()
    setAnchor(null)
  }
  return (
    <>
      <button type="button" style={style} onClick={(event) => setAnchor(event.currentTarget)}>
        More
      </button>
      <button type="button">Next message</button>
      {anchor && (
        <PopoverMenu anchor={anchor} onClose={close}>
          <button type="button">Reply</button>
          <button type="button" disabled>
            Forward
          </button>
          <button type="button">Print</button>
          <button type="button">Reading settings</button>
        </PopoverMenu>
      )}
    </>
  )
}

const focused = () => document.activeElement?.textContent

test('the keyboard moves through the menu and out of it', async () => {
  const screen = await render(<Page />)
  await screen.getByRole('button', { name: 'More' }).click()
  // Each step starts from the focus that the previous one left. ArrowDown goes from Reply to Print
  // because Forward is disabled, and the second "r" wraps from Reading settings to Reply.
  const steps = [
    ['', 'Reply'],
    ['{ArrowDown}', 'Print'],
    ['r', 'Reading settings'],
    ['r', 'Reply'],
    ['{ArrowUp}', 'Reading settings'],
    ['{ArrowDown}', 'Reply'],
    ['{End}', 'Reading settings'],
    ['{Tab}', 'Next message'],
  ] as const
  for (const [key, expected] of steps) {
    if (key) await userEvent.keyboard(key)
    expect(focused()).toBe(expected)
  }
  await expect.element(screen.getByRole('group')).not.toBeInTheDocument()

  await screen.getByRole('button', { name: 'More' }).click()
  await userEvent.keyboard('{Escape}')
  expect(focused()).toBe('More')
})

test('the menu stays inside the window', async () => {
  // In this corner there is no room below or to the right of the button, so the placement has to
  // move the menu.
  const corner = { position: 'fixed', right: 0, bottom: 0 }
  const screen = await render(<Page style={corner} />)
  await screen.getByRole('button', { name: 'More' }).click()
  const box = screen.getByRole('group').element().getBoundingClientRect()
  // A collapsed box could meet the two limits below without proving anything.
  expect(box.width).toBeGreaterThan(0)
  expect(box.right).toBeLessThanOrEqual(innerWidth - 9)
  expect(box.bottom).toBeLessThanOrEqual(innerHeight - 9)
})
