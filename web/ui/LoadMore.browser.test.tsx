/*
 * Checks automatic loading with a fake IntersectionObserver whose callback the test calls by hand.
 */
import { useRef } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { LoadMore } from './LoadMore.tsx'

function List({ onLoad }: { onLoad(): void }) {
  const scroller = useRef<HTMLDivElement>(null)
  return (
    <div ref={scroller} data-testid="list" style={{ height: 200, overflow: 'auto' }}>
      <div style={{ height: 3000 }} />
      <LoadMore busy={false} count={50} scroller={scroller} onLoad={onLoad}>
        More
      </LoadMore>
    </div>
  )
}

test('uses the latest of several intersection entries', async () => {
  // Replaced by the component's callback as soon as its effect creates an observer.
  let report = (_moments: { isIntersecting: boolean }[]) => {}
  class Observer {
    constructor(callback: typeof report) {
      report = callback
    }
    observe() {}
    disconnect() {}
  }
  vi.stubGlobal('IntersectionObserver', Observer)
  const onLoad = vi.fn()
  const screen = await render(<List onLoad={onLoad} />)
  // LoadMore ignores intersections while scrollTop is 0, so the list has to be scrolled first.
  screen.getByTestId('list').element().scrollTop = 3000
  // Reading the first entry, false, would load nothing; the last one, true, loads once.
  report([{ isIntersecting: false }, { isIntersecting: true }])
  vi.unstubAllGlobals()
  expect(onLoad).toHaveBeenCalledOnce()
})
