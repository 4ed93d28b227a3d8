/*
 * Stub lookups stand in for the real ones: they take answers from a queue, stay silent or settle
 * after a delay, so the module's own time limits decide which address wins. Only the second test
 * fakes the clock.
 */
import { expect, test, vi } from 'vitest'
import { type HostAddress, remembered, unlessStuck } from './name-lookup.ts'

test('a host that was found once is reached while nobody tells its address', async () => {
  const home = [{ address: '192.0.2.1', family: 4 }]
  // The second answer never settles, so only the 300 ms timer for a remembered address can end the
  // later calls.
  const answers = [Promise.resolve(home), new Promise<HostAddress[]>(() => {})]
  const find = remembered(() => answers.shift()!)
  await find('mail.firm.test')
  // Both wait for the same answer: a third question would have none.
  expect(await Promise.all([find('mail.firm.test'), find('mail.firm.test')])).toEqual([home, home])
})

test('whoever comes home from another network reaches the mail server there', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  try {
    const [away, home] = ['192.0.2.1', '10.0.0.1'].map((address) => [{ address, family: 4 }])
    const answers = [away!, home!]
    // 900 ms lies between the 300 ms and 2000 ms limits, so the result shows which one applied.
    const find = remembered(() => new Promise((resolve) => setTimeout(resolve, 900, answers.shift())))
    const found = async () => {
      const addresses = find('mail.firm.test')
      await vi.advanceTimersByTimeAsync(900)
      return addresses
    }
    expect(await found()).toEqual(away)
    // Asleep, other clocks stand still.
    vi.setSystemTime(Date.now() + 60_000)
    // The address is now exactly 60,000 ms old and no longer fresh, so the new answer arrives
    // before the 2000 ms limit.
    expect(await found()).toEqual(home)
  } finally {
    vi.useRealTimers()
  }
})

test('a host that the system cannot look for yet is found by the name servers, and one that they do not know later', async () => {
  const home = [{ address: '192.0.2.1', family: 4 }]
  // At 2000 ms the name servers are asked as well; if they reject, the system's answer at 2500 ms
  // still counts.
  const busy = () => new Promise<HostAddress[]>((resolve) => setTimeout(resolve, 2500, home))
  const other = [{ address: '192.0.2.2', family: 4 }]
  const lookups = [unlessStuck(busy, async () => other), unlessStuck(busy, () => Promise.reject(new Error('unknown')))]
  expect(await Promise.all(lookups.map((find) => find('mail.firm.test')))).toEqual([other, home])
})
