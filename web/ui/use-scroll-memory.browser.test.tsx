/*
 * Renders a small list through `useScrollMemory` in a real browser, since the results depend on
 * actual layout. Most tests scroll one list, unmount it and mount a second with the same scope, so
 * the position can only come from the saved record; the others rerender a mounted list. Each test
 * has its own scope, which keeps the records apart.
 */
import { useRef } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { useScrollMemory } from './use-scroll-memory.ts'

interface ListProps {
  scope: string
  folder?: string
  rows: number[]
  hasMore?: boolean
  loadMore?: () => void
}

function List({ scope, folder = 'Inbox', rows, hasMore = false, loadMore }: ListProps) {
  // With 30 px rows in a 200 px box, positions can be calculated: row n of a list starting at 0
  // begins at n * 30.
  const scroller = useRef<HTMLDivElement>(null)
  const view = { ready: rows.length > 0, count: rows.length, hasMore, loadMore }
  useScrollMemory(scroller, scope, 'list', folder, view)
  return (
    <div ref={scroller} data-testid="list" style={{ height: 200, overflow: 'auto' }}>
      {rows.map((row) => (
        <p key={row} data-scroll-id={row} style={{ height: 30, margin: 0 }}>
          {row}
        </p>
      ))}
    </div>
  )
}

const numbers = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index)
/**
 * Scroll events are sent just before animation frame callbacks, so after two frames the hook has
 * saved the new position.
 */
const frame = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))
const distance = (list: Element, row: number) =>
  list.querySelector(`[data-scroll-id="${row}"]`)!.getBoundingClientRect().top - list.getBoundingClientRect().top

test('restores the same row at the same position, with newer rows above it', async () => {
  const before = await render(<List scope="one" rows={numbers(0, 60)} />)
  const first = before.getByTestId('list').element()
  // Row 40 starts at 1200, so it is the first visible row, with an offset of -15.
  first.scrollTop = 1215
  await frame()
  await before.unmount()

  const loadMore = vi.fn()
  const after = await render(<List scope="one" rows={numbers(-3, 20)} hasMore loadMore={loadMore} />)
  // Only 23 rows are loaded but the record counted 60, so more are requested.
  expect(loadMore).toHaveBeenCalled()
  await after.rerender(<List scope="one" rows={numbers(-3, 60)} />)
  const list = after.getByTestId('list').element()
  expect(distance(list, 40)).toBe(-15)
})

test('a list that was at the top shows newer rows', async () => {
  const before = await render(<List scope="top" rows={numbers(0, 60)} />)
  const first = before.getByTestId('list').element()
  first.scrollTop = 900
  await frame()
  first.scrollTop = 0
  await frame()
  await before.unmount()

  const after = await render(<List scope="top" rows={numbers(-3, 60)} />)
  // The saved top is 0, so the anchor row is ignored and row -3 is visible.
  expect(after.getByTestId('list').element().scrollTop).toBe(0)
})

test('does not restore the position after the user has scrolled', async () => {
  const before = await render(<List scope="two" rows={numbers(0, 60)} />)
  before.getByTestId('list').element().scrollTop = 900
  await frame()
  await before.unmount()

  const after = await render(<List scope="two" rows={numbers(0, 20)} hasMore />)
  const list = after.getByTestId('list').element()
  // The wheel event drops the saved target, so the 60 rows that follow can't pull the list back to
  // 900.
  list.dispatchEvent(new WheelEvent('wheel', { deltaY: -300 }))
  list.scrollTop = 60
  await after.rerender(<List scope="two" rows={numbers(0, 60)} />)
  await frame()
  expect(list.scrollTop).toBe(60)
})

test('shows another folder from the top', async () => {
  const { getByTestId, rerender } = await render(<List scope="three" rows={numbers(0, 60)} />)
  const list = getByTestId('list').element()
  list.scrollTop = 900
  await frame()
  await rerender(<List scope="three" folder="Archive" rows={numbers(60, 120)} />)
  expect(list.scrollTop).toBe(0)
})

test('keeps the visible rows in place when others are added above them, also in Safari', async () => {
  // Makes the hook correct the position itself; the style below turns off the browser's own
  // anchoring, which would hide a failure.
  vi.spyOn(CSS, 'supports').mockReturnValue(false)
  const { getByTestId, rerender } = await render(<List scope="four" rows={numbers(0, 60)} />)
  const list = getByTestId('list').element() as HTMLElement
  list.style.overflowAnchor = 'none'
  list.scrollTop = 915
  await frame()
  await rerender(<List scope="four" rows={numbers(-3, 60)} />)
  expect(distance(list, 30)).toBe(-15)
  // The first visible row moves to the end.
  await rerender(<List scope="four" rows={[...numbers(-3, 30), ...numbers(31, 60), 30]} />)
  // Row 30 was removed and inserted again, so the list doesn't follow it and row 31 takes its
  // place.
  expect(distance(list, 31)).toBe(-15)
  vi.restoreAllMocks()
})
