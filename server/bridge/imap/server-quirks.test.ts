/*
 * Takes one `ServerQuirks` through successes, losses and fake time to check when its limit drops
 * and recovers.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { MAX_IN_FLIGHT, ServerQuirks } from './server-quirks.ts'

test('permanently limits the commands in flight only after the second failure', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const quirks = new ServerQuirks()
  quirks.recordSuccess(10)
  // Ten had just worked, so this only resets the proven count to 1.
  quirks.recordConnectionLoss(10)
  expect(quirks.maxInFlight).toBe(MAX_IN_FLIGHT)
  quirks.recordSuccess(3)
  quirks.recordConnectionLoss(10)
  expect(quirks.maxInFlight).toBe(3)
  vi.advanceTimersByTime(600_000)
  expect(quirks.maxInFlight).toBe(MAX_IN_FLIGHT)
  // Exceeds the proven 3 again, but only the first drop starts a timer.
  quirks.recordConnectionLoss(10)
  vi.advanceTimersByTime(6_000_000)
  expect(quirks.maxInFlight).toBe(3)
})
