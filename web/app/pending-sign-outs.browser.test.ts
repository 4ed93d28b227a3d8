import { expect, test } from 'vitest'
import { dropPendingSignOut, keepPendingSignOuts, othersThan } from './pending-sign-outs.ts'

test('a tab that knew fewer mailboxes leaves the sign-outs of the others to be repeated', () => {
  const [home, work] = ['default', 'w'.repeat(22)].map((connectionId) => ({ connectionId, connectionVersion: '1' }))
  keepPendingSignOuts([home!, work!])
  keepPendingSignOuts([home!])
  dropPendingSignOut(home!)
  expect(othersThan([])).toEqual([work])
  dropPendingSignOut(work!)
  expect(othersThan([])).toEqual([])
})
