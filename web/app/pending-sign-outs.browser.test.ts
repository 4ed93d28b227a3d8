/*
 * Checks that storing one tab's list keeps entries it doesn't contain.
 */
import { expect, test } from 'vitest'
import { otherPendingSignOuts, removePendingSignOut, storePendingSignOuts } from './pending-sign-outs.ts'

test('keeps the pending sign-outs of other tabs', () => {
  const [home, work] = ['default', 'w'.repeat(22)].map((connectionId) => ({ connectionId, connectionVersion: '1' }))
  storePendingSignOuts([home!, work!])
  // This list lacks `work`, as a tab unaware of it would, yet `work` must survive.
  storePendingSignOuts([home!])
  removePendingSignOut(home!)
  expect(otherPendingSignOuts([])).toEqual([work])
  removePendingSignOut(work!)
  expect(otherPendingSignOuts([])).toEqual([])
})
