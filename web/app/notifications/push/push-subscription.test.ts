/*
 * Tests which action `pushAction` picks for a subscription, and how the store behaves over time.
 * `openStore` connects a store to a mocked browser and server and waits for its first check. The
 * tests then change the settings through `store.set`, move the clock or replace a mocked answer,
 * and check the device calls and the state.
 */
import { expect, test, vi } from 'vitest'
import type { PushStatus } from '../../../../shared/accounts/push.ts'
import { ApiError } from '../../../api/request.ts'
import { flushPromises, TestClock } from '../../../lib/test-clock.ts'
import { type PushDevice, type PushSettings, PushSubscriptionStore, pushAction } from './push-subscription-store.ts'

const DAY = 86_400_000
/**
 * `isWanted` and `choiceKey` are independent fields here, so a test that turns the alerts off has
 * to change both, as `toPushSettings` would.
 */
const createSettings = (changes: Partial<PushSettings> = {}): PushSettings => ({
  ...{
    scope: 's',
    expired: false,
    isSettingsOpen: false,
    isWanted: true,
    accounts: ['a'],
    previews: false,
    sound: true,
  },
  ...{ choiceKey: 'on', ...changes },
})
const off: PushStatus = { available: true, enabled: false, publicKey: 'k' }
/**
 * By default, this matches `createSettings`: the same account and a week until it expires, so the
 * store has no reason to enable it again.
 */
const on = (accounts = ['a'], days = 7): PushStatus => ({
  ...{ ...off, enabled: true, accounts },
  expires: new Date(Date.now() + days * DAY).toISOString(),
})

// The wanted accounts are `a` and `b`. Their order doesn't matter, but a missing one does. The
// cases with two and four days lie on both sides of the limit for a renewal.
test.each([
  ['on for the same accounts in another order', on(['b', 'a']), true, undefined],
  ['on for other accounts', on(['a']), true, 'enable'],
  ['on and expires in two days', on(['a', 'b'], 2), true, 'enable'],
  ['on and expires in four days', on(['a', 'b'], 4), true, undefined],
  ['on, but turned off in the settings', on(), false, 'disable'],
  ['off, as in the settings', off, false, undefined],
])('returns the action for a subscription that is %s', (_, status, isWanted, action) => {
  expect(pushAction(status, { isWanted, accounts: ['a', 'b'] }, Date.now())).toBe(action)
})

/** Starts a store with a mocked browser and server. */
async function openStore(status: PushStatus, enable: PushDevice['enable'], settings = createSettings()) {
  const clock = new TestClock()
  const device = {
    // Uses the status from the start, so the browser keeps its subscription even if a test later
    // makes `status` return something else.
    isSubscribed: async () => status.enabled,
    status: vi.fn(async (): Promise<PushStatus> => status),
    enable: vi.fn(enable),
    disable: vi.fn(async () => off),
    runExclusively: <T>(_: string, task: () => Promise<T>) => task(),
    unsubscribe: vi.fn(async () => {}),
    storeDisplayPrefs: vi.fn(),
  }
  const store = new PushSubscriptionStore(device, settings, clock)
  store.start()
  await flushPromises()
  return { clock, device, store }
}

test('retries three times if the mail server limits confirmations', async () => {
  const { clock, device, store } = await openStore(off, async () => {
    throw new ApiError(504, 'PUSH_NOT_VERIFIED', '')
  })
  expect(store.state).toMatchObject({ busy: false, isRetrying: true, error: '' })
  // The first retry is still to come after 69 seconds, so only the attempt at the start is
  // counted.
  await clock.advance(69_000)
  expect(device.enable).toHaveBeenCalledTimes(1)
  await clock.advance(300_000)
  // The first attempt and three retries make four. The error appears only once these are used up.
  expect(device.enable).toHaveBeenCalledTimes(4)
  expect(store.state).toMatchObject({ isRetrying: false, error: expect.stringContaining('could not start') })
  // There are no more automatic retries, but a change of the settings starts a new attempt.
  store.set({ settings: createSettings({ previews: true }) })
  // Only `previews` differs and `choiceKey` is still `on`, so this doesn't count as a new choice.
  expect(device.enable).toHaveBeenCalledTimes(4)
  store.set({ settings: createSettings({ isWanted: false, choiceKey: 'off' }) })
  expect(device.storeDisplayPrefs).toHaveBeenLastCalledWith('s', null)
  store.set({ settings: createSettings() })
  await flushPromises()
  expect(device.enable).toHaveBeenCalledTimes(5)
})

test('cancels the retry when the user turns off the alerts', async () => {
  const { clock, device, store } = await openStore(off, async () => {
    throw new ApiError(504, 'PUSH_NOT_VERIFIED', '')
  })
  store.set({ settings: createSettings({ isWanted: false, choiceKey: 'off' }) })
  await clock.advance(300_000)
  expect(device.enable).toHaveBeenCalledTimes(1)
  expect(store.state).toMatchObject({ isRetrying: false, error: '' })
})

test('reports that the push service has dropped the subscription, and creates a new one when alerts are turned on again', async () => {
  const { device, store } = await openStore(on(), async () => on())
  expect(device.enable).not.toHaveBeenCalled()
  // The server no longer knows the subscription, while `isSubscribed` still returns true.
  device.status.mockResolvedValue(off)
  store.set({ settings: createSettings({ isSettingsOpen: true }) })
  await flushPromises()
  expect(store.state.error).toContain('have stopped working')
  store.set({ settings: createSettings({ isSettingsOpen: true, isWanted: false, choiceKey: 'off' }) })
  store.set({ settings: createSettings({ isSettingsOpen: true }) })
  await flushPromises()
  expect(device.unsubscribe).toHaveBeenCalled()
  // `status` still returns `off`, so the enabled status comes from the result of `enable`.
  expect(store.state).toMatchObject({ error: '', status: { enabled: true } })
})

test('loads the status only if there may be a subscription or the settings are open', async () => {
  const disabledSettings = createSettings({ isWanted: false, choiceKey: 'off' })
  const { device, store } = await openStore(off, async () => on(), disabledSettings)
  expect(device.status).not.toHaveBeenCalled()
  store.set({ settings: { ...disabledSettings, isSettingsOpen: true } })
  await flushPromises()
  expect(store.state.status).toEqual(off)
  // Left over from when the alerts were turned on.
  const leftover = await openStore(on(), async () => on(), disabledSettings)
  // The settings don't want the active subscription, so it is disabled although the settings are
  // closed.
  expect(leftover.device.disable).toHaveBeenCalledTimes(1)
})
