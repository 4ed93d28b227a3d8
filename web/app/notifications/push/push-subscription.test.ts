import { expect, test, vi } from 'vitest'
import type { PushStatus } from '../../../../shared/accounts/push.ts'
import { ApiError } from '../../../api/request.ts'
import { flushPromises, TestClock } from '../../../lib/test-clock.ts'
import { type PushDevice, PushSubscriptionStore, type PushWish, pushAction } from './push-subscription-store.ts'

const DAY = 86_400_000
const wish = (changes: Partial<PushWish> = {}): PushWish => ({
  ...{ scope: 's', lapsed: false, shown: false, wanted: true, accounts: ['a'], previews: false, sound: true },
  ...{ chosen: 'on', ...changes },
})
const off: PushStatus = { available: true, enabled: false, publicKey: 'k' }
const on = (accounts = ['a'], days = 7): PushStatus => ({
  ...{ ...off, enabled: true, accounts },
  expires: new Date(Date.now() + days * DAY).toISOString(),
})

test.each([
  ['on as wished, in another order', on(['b', 'a']), true, undefined],
  ['on for other accounts', on(['a']), true, 'enable'],
  ['over in two days', on(['a', 'b'], 2), true, 'enable'],
  ['over in four days', on(['a', 'b'], 4), true, undefined],
  ['on, but not wanted', on(), false, 'disable'],
  ['off, as wished', off, false, undefined],
])('a subscription that is %s', (_, status, wanted, action) => {
  expect(pushAction(status, { wanted, accounts: ['a', 'b'] }, Date.now())).toBe(action)
})

/** The store of a page that has just opened, with what it asks of the browser and the server. */
async function opened(status: PushStatus, enable: PushDevice['enable'], first = wish()) {
  const clock = new TestClock()
  const device = {
    isSubscribed: async () => status.enabled,
    status: vi.fn(async (): Promise<PushStatus> => status),
    enable: vi.fn(enable),
    disable: vi.fn(async () => off),
    alone: <T>(_: string, work: () => Promise<T>) => work(),
    forget: vi.fn(async () => {}),
    display: vi.fn(),
  }
  const store = new PushSubscriptionStore(device, first, clock)
  store.start()
  await flushPromises()
  return { clock, device, store }
}

test('a mail server that confirms one device a minute is asked three times more', async () => {
  const { clock, device, store } = await opened(off, async () => {
    throw new ApiError(504, 'PUSH_NOT_VERIFIED', '')
  })
  expect(store.state).toMatchObject({ busy: false, waiting: true, error: '' })
  await clock.advance(69_000)
  expect(device.enable).toHaveBeenCalledTimes(1)
  await clock.advance(300_000)
  expect(device.enable).toHaveBeenCalledTimes(4)
  expect(store.state).toMatchObject({ waiting: false, error: expect.stringContaining('could not start') })
  // Nothing is tried again by itself, but the user may.
  store.set({ wish: wish({ previews: true }) })
  expect(device.enable).toHaveBeenCalledTimes(4)
  store.set({ wish: wish({ wanted: false, chosen: 'off' }) })
  expect(device.display).toHaveBeenLastCalledWith('s', null)
  store.set({ wish: wish() })
  await flushPromises()
  expect(device.enable).toHaveBeenCalledTimes(5)
})

test('who turns them off while the next try is awaited is left alone', async () => {
  const { clock, device, store } = await opened(off, async () => {
    throw new ApiError(504, 'PUSH_NOT_VERIFIED', '')
  })
  store.set({ wish: wish({ wanted: false, chosen: 'off' }) })
  await clock.advance(300_000)
  expect(device.enable).toHaveBeenCalledTimes(1)
  expect(store.state).toMatchObject({ waiting: false, error: '' })
})

test('the settings say when the push service has ended them, and the user starts anew', async () => {
  const { device, store } = await opened(on(), async () => on())
  expect(device.enable).not.toHaveBeenCalled()
  device.status.mockResolvedValue(off)
  store.set({ wish: wish({ shown: true }) })
  await flushPromises()
  expect(store.state.error).toContain('have ended')
  store.set({ wish: wish({ shown: true, wanted: false, chosen: 'off' }) })
  store.set({ wish: wish({ shown: true }) })
  await flushPromises()
  expect(device.forget).toHaveBeenCalled()
  expect(store.state).toMatchObject({ error: '', status: { enabled: true } })
})

test('the server is asked only where there can be something, or somebody looks', async () => {
  const unwanted = wish({ wanted: false, chosen: 'off' })
  const { device, store } = await opened(off, async () => on(), unwanted)
  expect(device.status).not.toHaveBeenCalled()
  store.set({ wish: { ...unwanted, shown: true } })
  await flushPromises()
  expect(store.state.status).toEqual(off)
  // Left over from a time when it was wanted.
  const leftover = await opened(on(), async () => on(), unwanted)
  expect(leftover.device.disable).toHaveBeenCalledTimes(1)
})
