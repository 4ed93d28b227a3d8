/*
 * Checks with fake timers that a render just after the minute begins does not cancel the pending
 * update.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { useMinuteClock } from './use-next-calendar-event.ts'

const Clock = () => useMinuteClock().getMinutes()

test('the clock shows the next minute, even if the page is rendered when it begins', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: new Date(2031, 2, 3, 10, 0, 59, 900) })
  onTestFinished(() => void vi.useRealTimers())
  const screen = await render(<Clock />)
  // The timer is due after 60000 - 59900 + 50 = 150 ms, so 120 ms is 10:01:00.020, before it
  // fires.
  vi.advanceTimersByTime(120)
  await screen.rerender(<Clock />)
  vi.advanceTimersByTime(1000)
  await expect.element(screen.container).toHaveTextContent('1')
})
