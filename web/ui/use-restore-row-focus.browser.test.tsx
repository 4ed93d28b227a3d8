/*
 * Checks which row gets the focus when `open` changes from an id to undefined. Nothing is focused
 * before that, as the hook only acts while the focus is on `body`.
 */
import { useRef } from 'react'
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { useRestoreRowFocus } from './use-restore-row-focus.ts'

function List({ rows, open }: { rows: string[]; open?: string }) {
  const list = useRef<HTMLDivElement>(null)
  useRestoreRowFocus(list, open)
  return (
    <div ref={list}>
      {rows.map((row) => (
        <button key={row} type="button" data-scroll-id={row}>
          {row}
        </button>
      ))}
    </div>
  )
}

test.each([
  ['the row that opened it', ['a', 'b'], 'b'],
  ['the first row if that one was deleted', ['a', 'c'], 'a'],
])('closing an item returns the focus to %s', async (_, left, focused) => {
  const screen = await render(<List rows={['a', 'b']} open="b" />)
  // In the second case, row b goes in the same rendering that closes it, so its id finds nothing
  // and a is next.
  await screen.rerender(<List rows={left} />)
  await expect.element(screen.getByRole('button', { name: focused })).toHaveFocus()
})
