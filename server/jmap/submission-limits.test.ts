/*
 * Checks that scheduling needs both the FUTURERELEASE extension and a maxDelayedSend, that DSN is
 * reported on its own, and that an account without the capability, or one the session doesn't
 * know, gets 0 instead of an error.
 */
import { expect, test } from 'vitest'
import { SUBMISSION } from './capabilities.ts'
import type { JmapDiscovery } from './discovery.ts'
import { delayedSendLimit, deliveryCapabilities } from './submission-limits.ts'

test.each([
  [{ maxDelayedSend: 3600, submissionExtensions: { FUTURERELEASE: [], DSN: [] } }, 3600, true],
  [{ maxDelayedSend: 3600, submissionExtensions: { REQUIRETLS: [] } }, 0, false],
  [{ submissionExtensions: { FUTURERELEASE: [] } }, 0, false],
  [undefined, 0, false],
])('submission %j', (submission, limit, dsn) => {
  const session = { accountCapabilities: { a: { [SUBMISSION]: submission } } } as unknown as JmapDiscovery
  expect(delayedSendLimit(session, 'a')).toBe(limit)
  expect(deliveryCapabilities(session, 'a').dsn).toBe(dsn)
  expect(delayedSendLimit(session, 'unknown')).toBe(0)
})
