/*
 * Tests the cache and the DNS fallback with lookup functions that return prepared addresses, so no
 * network is needed. Delays and promises that stay pending imitate slow or silent servers. Fake
 * time is limited to the test about changing networks.
 */
import { expect, test, vi } from 'vitest'
import { cachedLookup, type HostAddress, lookupWithFallback } from './host-lookup.ts'

test('uses cached addresses while a lookup gets no response', async () => {
  const addresses = [{ address: '192.0.2.1', family: 4 }]
  const responses = [Promise.resolve(addresses), new Promise<HostAddress[]>(() => {})]
  // A third call would find the list empty and return undefined instead of a promise.
  const lookUp = cachedLookup(() => responses.shift()!)
  await lookUp('mail.firm.test')
  // Both wait for the same lookup: there is no response to a third one.
  expect(await Promise.all([lookUp('mail.firm.test'), lookUp('mail.firm.test')])).toEqual([addresses, addresses])
})

test('finds the new address after the computer has moved to another network', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  try {
    const [away, home] = ['192.0.2.1', '10.0.0.1'].map((address) => [{ address, family: 4 }])
    const responses = [away!, home!]
    const cached = cachedLookup(() => new Promise((resolve) => setTimeout(resolve, 900, responses.shift())))
    const lookUp = async () => {
      const addresses = cached('mail.firm.test')
      await vi.advanceTimersByTimeAsync(900)
      return addresses
    }
    expect(await lookUp()).toEqual(away)
    // While a computer is asleep, its timers stop.
    vi.setSystemTime(Date.now() + 60_000)
    // `setSystemTime` moves the date without running timers, so an expiry that relied on a timer
    // alone would still return `away` here.
    expect(await lookUp()).toEqual(home)
  } finally {
    // The next test waits 2.5 s of real time and would hang with fake timers.
    vi.useRealTimers()
  }
})

test('asks DNS servers if the system is slow, and waits for the system if they do not know the name', async () => {
  const local = [{ address: '192.0.2.1', family: 4 }]
  const slowSystem = () => new Promise<HostAddress[]>((resolve) => setTimeout(resolve, 2500, local))
  const fromDns = [{ address: '192.0.2.2', family: 4 }]
  const lookups = [
    lookupWithFallback(slowSystem, async () => fromDns),
    lookupWithFallback(slowSystem, () => Promise.reject(new Error('unknown'))),
  ]
  // Both lookups run at once, so the test takes about as long as the slow system does, not twice
  // that.
  expect(await Promise.all(lookups.map((lookUp) => lookUp('mail.firm.test')))).toEqual([fromDns, local])
})
