/*
 * Runs the lock on fake timers to show that releasing a draft also cancels its expiry.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { testAccount } from '../testing.ts'
import { holdLock, releaseLock } from './reserve-drafts.ts'

test('a draft that is sent again soon is locked for as long as the first time', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { account, mailbox, newRequest } = testAccount({ INBOX: {}, Drafts: { specialUse: '\\Drafts' } })
  const uid = mailbox.deliver('Drafts', 'Subject: Hello\r\n\r\n')
  // INBOX and Drafts are the two folders that are not locks.
  const lockCount = () => mailbox.folders.size - 2
  await holdLock(newRequest(), 'Drafts', [uid])
  releaseLock(account, 'Drafts', [uid])
  await vi.advanceTimersByTimeAsync(15_000)
  expect(lockCount()).toBe(0)
  await holdLock(newRequest(), 'Drafts', [uid])
  // This brings the clock to 25 seconds, past the 20 at which the first timer would have fired.
  // The second lock expires at 35.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(lockCount()).toBe(1)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(lockCount()).toBe(0)
})
